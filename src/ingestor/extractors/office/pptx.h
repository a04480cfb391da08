#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// A PowerPoint file: a section for each slide in the order of showing, with its tables, charts, diagrams and notes.
Extraction extract_pptx_slides(ByteView);

} // namespace vembra::ingestor::extractors
