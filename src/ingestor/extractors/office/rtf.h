#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::rtf {

// Rich Text Format: the visible text with its tables. Notes follow the paragraph that they belong to.
ExtractedDocument extract_rtf(ByteView);

} // namespace vembra::ingestor::extractors::rtf
