#pragma once

#include "base/hex.h"

// Numbers of one to four bytes as they stand in files.
namespace vembra::formats {

inline uint32_t big_endian(ByteView bytes, size_t at, size_t width)
{
    uint32_t value = 0;
    for (size_t i = 0; i < width; ++i)
        value = value << 8 | bytes[at + i];
    return value;
}

inline uint32_t little_endian(ByteView bytes, size_t at, size_t width)
{
    uint32_t value = 0;
    for (size_t i = width; i-- > 0;)
        value = value << 8 | bytes[at + i];
    return value;
}

} // namespace vembra::formats
