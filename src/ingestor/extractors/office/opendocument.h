#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// A text, spreadsheet or presentation as LibreOffice and others write it: its title and author, then each sheet or
// slide, then the running text.
Extraction extract_opendocument(ByteView);

} // namespace vembra::ingestor::extractors
