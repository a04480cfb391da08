#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors {

// A Word document: its text in sections of about 1,000 bytes under the last heading, then headers, footers, notes,
// comments, diagrams and tracked changes.
Extraction extract_zip_document(ByteView);

} // namespace vembra::ingestor::extractors
