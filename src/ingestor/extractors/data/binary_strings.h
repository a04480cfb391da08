#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// The readable names at the start of a binary file, so that it can be found by them.
Sections binary_strings(ByteView file);

} // namespace vembra::ingestor::extractors
