#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::engineering_gis {

// What maps and tracks say of their places: names, descriptions and what else is stored with them; not where they are.
ExtractedDocument extract_map(ByteView);

} // namespace vembra::ingestor::extractors::engineering_gis
