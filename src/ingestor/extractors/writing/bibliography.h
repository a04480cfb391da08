#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::writers_academic {

// The references of a BibTeX or RIS file, each whole.
Sections extract_bibliography(ByteView);

} // namespace vembra::ingestor::extractors::writers_academic
