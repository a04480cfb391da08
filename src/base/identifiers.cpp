#include "base/identifiers.h"

#include "base/hex.h"

#include <sodium.h>

namespace vembra {

std::string random_uuid()
{
    Bytes bytes(16);
    randombytes_buf(bytes.data(), bytes.size());
    bytes[6] = uint8_t(0x40 | (bytes[6] & 0x0f));
    bytes[8] = uint8_t(0x80 | (bytes[8] & 0x3f));
    std::string text = hex_encode(bytes);
    for (size_t position : {20, 16, 12, 8})
        text.insert(position, 1, '-');
    return text;
}

} // namespace vembra
