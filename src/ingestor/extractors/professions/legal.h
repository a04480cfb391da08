#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::legal {

// What lawyers exchange: tables of documents (Concordance), lists of their pictures (Opticon) and transcripts of what
// witnesses said, with page and line.
Sections extract_legal_load_file(ByteView);

} // namespace vembra::ingestor::extractors::legal
