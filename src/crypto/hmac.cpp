#include "crypto/hmac.h"

#include <sodium.h>

namespace vembra::crypto {

Digest hmac_sha256(ByteView key, ByteView message)
{
    constexpr uint8_t NOTHING = 0; // an empty key has no address, and must have one there
    crypto_auth_hmacsha256_state state;
    crypto_auth_hmacsha256_init(&state, key.empty() ? &NOTHING : key.data(), key.size());
    crypto_auth_hmacsha256_update(&state, message.data(), message.size());
    Digest digest;
    crypto_auth_hmacsha256_final(&state, digest.data());
    sodium_memzero(&state, sizeof state);
    return digest;
}

std::array<uint8_t, 64> hmac_sha512(ByteView key, ByteView message)
{
    constexpr uint8_t NOTHING = 0;
    crypto_auth_hmacsha512_state state;
    crypto_auth_hmacsha512_init(&state, key.empty() ? &NOTHING : key.data(), key.size());
    crypto_auth_hmacsha512_update(&state, message.data(), message.size());
    std::array<uint8_t, 64> digest;
    crypto_auth_hmacsha512_final(&state, digest.data());
    sodium_memzero(&state, sizeof state);
    return digest;
}

} // namespace vembra::crypto
