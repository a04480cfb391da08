#include "crypto/signature.h"

#include <sodium.h>

namespace vembra::crypto {

bool verify_signature(ByteView public_key, ByteView message, ByteView signature)
{
    return public_key.size() == crypto_sign_PUBLICKEYBYTES && signature.size() == crypto_sign_BYTES
        && crypto_sign_verify_detached(signature.data(), message.data(), message.size(), public_key.data()) == 0;
}

bool is_strong_public_key(ByteView key)
{
    return key.size() == crypto_sign_PUBLICKEYBYTES && crypto_core_ed25519_is_valid_point(key.data()) == 1;
}

Result<SigningKey> SigningKey::from_seed(ByteView seed)
{
    if (seed.size() != SEED_SIZE)
        return fail(ErrorCode::Invalid, "The seed of a signing key must be 32 bytes");
    SigningKey key;
    key.m_key = SecretBytes(crypto_sign_SECRETKEYBYTES);
    crypto_sign_seed_keypair(key.m_public_key.data(), key.m_key.data(), seed.data());
    return key;
}

std::array<uint8_t, 64> SigningKey::sign(ByteView message) const
{
    std::array<uint8_t, 64> signature {};
    crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(), m_key.data());
    return signature;
}

} // namespace vembra::crypto
