#pragma once

#include "base/hex.h"

#include <string>

namespace vembra::formats {

struct Inflated {
    std::string bytes; // of a damaged stream, what came before the damage
    int result = 0; // of zlib
};
enum class Deflate { WithHeader, Raw };

// Reads up to cap + 1 bytes, so that the caller can tell a full stream from one that goes on.
Inflated inflate_some(ByteView, Deflate, size_t cap);

} // namespace vembra::formats
