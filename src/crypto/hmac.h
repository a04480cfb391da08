#pragma once

#include "crypto/hash.h"

namespace vembra::crypto {

// With a key of any length.
Digest hmac_sha256(ByteView key, ByteView message);
std::array<uint8_t, 64> hmac_sha512(ByteView key, ByteView message);

} // namespace vembra::crypto
