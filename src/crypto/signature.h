#pragma once

#include "base/hex.h"
#include "base/result.h"
#include "base/secret_bytes.h"

#include <array>

namespace vembra::crypto {

// Ed25519. False also for a key that is no point of the curve, or one of the weak points that many signatures fit.
bool verify_signature(ByteView public_key, ByteView message, ByteView signature);
bool is_strong_public_key(ByteView); // a point of the curve, and none of the weak ones

// A key of this program's own, made from 32 random bytes.
class SigningKey {
public:
    static constexpr size_t SEED_SIZE = 32;
    static Result<SigningKey> from_seed(ByteView seed);

    std::array<uint8_t, 32> const& public_key() const { return m_public_key; }
    std::array<uint8_t, 64> sign(ByteView message) const;

private:
    SecretBytes m_key;
    std::array<uint8_t, 32> m_public_key {};
};

} // namespace vembra::crypto
