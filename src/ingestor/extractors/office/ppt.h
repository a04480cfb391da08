#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// The slides of PowerPoint 97 to 2003, each with its notes: the stream "PowerPoint Document" of a compound file.
Sections extract_ppt(ByteView stream);

} // namespace vembra::ingestor::extractors
