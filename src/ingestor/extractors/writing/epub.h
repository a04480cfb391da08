#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// An electronic book: its title and author, then its chapters in the order of reading.
Extraction extract_epub(ByteView);

} // namespace vembra::ingestor::extractors
