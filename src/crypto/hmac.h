#pragma once

#include "crypto/hash.h"

namespace vembra::crypto {

Digest hmac_sha256(ByteView key, ByteView message); // a key of any length

} // namespace vembra::crypto
