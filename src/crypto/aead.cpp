#include "crypto/aead.h"

#include <algorithm>
#include <sodium.h>

namespace vembra::crypto {

static_assert(AEAD_NONCE_SIZE == crypto_aead_chacha20poly1305_ietf_NPUBBYTES);
static_assert(AEAD_TAG_SIZE == crypto_aead_chacha20poly1305_ietf_ABYTES);

// `sealed` has room for the ciphertext and its tag.
static Result<void> encrypt(
    ByteView key, uint8_t const* nonce, ByteView plain, ByteView associated_data, uint8_t* sealed)
{
    if (key.size() != crypto_aead_chacha20poly1305_ietf_KEYBYTES
        || crypto_aead_chacha20poly1305_ietf_encrypt(sealed, nullptr, plain.data(), plain.size(),
               associated_data.data(), associated_data.size(), nullptr, nonce, key.data())
            != 0)
        return fail(ErrorCode::Failed, "ChaCha20-Poly1305 AAD encryption failed");
    return {};
}

Result<Bytes> aead_seal_with_aad(ByteView key, ByteView plain, ByteView associated_data)
{
    if (sodium_init() < 0)
        return fail(ErrorCode::Failed, "ChaCha20-Poly1305 AAD encryption failed");
    Bytes frame(AEAD_NONCE_SIZE + plain.size() + AEAD_TAG_SIZE);
    randombytes_buf(frame.data(), AEAD_NONCE_SIZE);
    TRY(encrypt(key, frame.data(), plain, associated_data, frame.data() + AEAD_NONCE_SIZE));
    return frame;
}

Result<Bytes> aead_seal_with_nonce(ByteView key, ByteView nonce, ByteView plain, ByteView associated_data)
{
    if (nonce.size() != AEAD_NONCE_SIZE)
        return fail(ErrorCode::Failed, "ChaCha20-Poly1305 AAD encryption failed");
    Bytes sealed(plain.size() + AEAD_TAG_SIZE);
    TRY(encrypt(key, nonce.data(), plain, associated_data, sealed.data()));
    return sealed;
}

template <typename Buffer>
static Result<Buffer> decrypt(ByteView key, ByteView nonce, ByteView sealed, ByteView associated_data)
{
    if (nonce.size() != AEAD_NONCE_SIZE || sealed.size() < AEAD_TAG_SIZE)
        return fail(ErrorCode::Unreadable, "Ciphertext frame shorter than 28-byte minimum");
    Buffer plain(sealed.size() - AEAD_TAG_SIZE);
    if (key.size() != crypto_aead_chacha20poly1305_ietf_KEYBYTES
        || crypto_aead_chacha20poly1305_ietf_decrypt(plain.data(), nullptr, nullptr, sealed.data(), sealed.size(),
               associated_data.data(), associated_data.size(), nonce.data(), key.data())
            != 0)
        return fail(ErrorCode::Unreadable,
            "ChaCha20-Poly1305 authentication tag or AAD mismatch (DEK rotated, shredded, or row tampered)");
    return plain;
}

Result<Bytes> decrypt_aead_frame(ByteView key, ByteView frame, ByteView associated_data)
{
    size_t const nonce_size = std::min(frame.size(), AEAD_NONCE_SIZE);
    return decrypt<Bytes>(key, frame.first(nonce_size), frame.subspan(nonce_size), associated_data);
}

Result<Bytes> aead_open_with_nonce(ByteView key, ByteView nonce, ByteView sealed, ByteView associated_data)
{
    return decrypt<Bytes>(key, nonce, sealed, associated_data);
}

Result<SecretBytes> decrypt_secret_frame(ByteView key, ByteView frame, ByteView associated_data)
{
    size_t const nonce_size = std::min(frame.size(), AEAD_NONCE_SIZE);
    return decrypt<SecretBytes>(key, frame.first(nonce_size), frame.subspan(nonce_size), associated_data);
}

} // namespace vembra::crypto
