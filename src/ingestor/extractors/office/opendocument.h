#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// A text, spreadsheet or presentation as LibreOffice and others write it: its title and author, then each sheet or
// slide, then the running text.
Extraction extract_opendocument(ByteView);
// The same in one file of XML (.fodt, .fods, .fodp).
ExtractedDocument extract_flat_opendocument(std::string const& xml);

} // namespace vembra::ingestor::extractors
