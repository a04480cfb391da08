#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::engineering_gis {

// What is written in drawings, models and circuits: the names of their parts, notes and sizes; not their geometry.
Sections extract_model(ByteView);

} // namespace vembra::ingestor::extractors::engineering_gis
