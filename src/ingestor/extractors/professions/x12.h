#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::healthcare {

// Claims, payments, invoices and orders as companies exchange them: one line for each segment that says something to a
// person.
Sections read_x12(ByteView);

} // namespace vembra::ingestor::extractors::healthcare
