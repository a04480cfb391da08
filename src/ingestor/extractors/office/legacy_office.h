#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::legacy_office {

// Word, Excel and PowerPoint files from before 2007, Outlook messages and WordPerfect documents. Of a damaged or
// unknown one, whatever reads like text.
ExtractedDocument extract_legacy_document(ByteView);

} // namespace vembra::ingestor::extractors::legacy_office
