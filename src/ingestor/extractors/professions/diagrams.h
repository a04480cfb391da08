#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::diagrams {

// The words on a drawing and what its arrows join: draw.io, SVG and Excalidraw; sources of other diagrams as they are.
Sections extract_diagram(ByteView);

} // namespace vembra::ingestor::extractors::diagrams
