#pragma once

#include "base/hex.h"

namespace vembra::crypto {

// Ed25519. False also for a key that is no point of the curve, or one of the weak points that many signatures fit.
bool verify_signature(ByteView public_key, ByteView message, ByteView signature);

} // namespace vembra::crypto
