#include "crypto/aead.h"

#include <sodium.h>

namespace vembra::crypto {

static_assert(AEAD_NONCE_SIZE == crypto_aead_chacha20poly1305_ietf_NPUBBYTES);
static_assert(AEAD_TAG_SIZE == crypto_aead_chacha20poly1305_ietf_ABYTES);

Result<Bytes> aead_seal_with_aad(ByteView key, ByteView plain, ByteView associated_data)
{
    static constexpr char const* FAILED = "ChaCha20-Poly1305 AAD encryption failed";
    if (key.size() != crypto_aead_chacha20poly1305_ietf_KEYBYTES || sodium_init() < 0)
        return fail(ErrorCode::Failed, FAILED);
    Bytes frame(AEAD_NONCE_SIZE + plain.size() + AEAD_TAG_SIZE);
    randombytes_buf(frame.data(), AEAD_NONCE_SIZE);
    if (crypto_aead_chacha20poly1305_ietf_encrypt(frame.data() + AEAD_NONCE_SIZE, nullptr, plain.data(), plain.size(),
            associated_data.data(), associated_data.size(), nullptr, frame.data(), key.data())
        != 0)
        return fail(ErrorCode::Failed, FAILED);
    return frame;
}

template <typename Buffer> static Result<Buffer> decrypt(ByteView key, ByteView frame, ByteView associated_data)
{
    if (frame.size() < AEAD_NONCE_SIZE + AEAD_TAG_SIZE)
        return fail(ErrorCode::Unreadable, "Ciphertext frame shorter than 28-byte minimum");
    ByteView const sealed = frame.subspan(AEAD_NONCE_SIZE);
    Buffer plain(sealed.size() - AEAD_TAG_SIZE);
    if (key.size() != crypto_aead_chacha20poly1305_ietf_KEYBYTES
        || crypto_aead_chacha20poly1305_ietf_decrypt(plain.data(), nullptr, nullptr, sealed.data(), sealed.size(),
               associated_data.data(), associated_data.size(), frame.data(), key.data())
            != 0)
        return fail(ErrorCode::Unreadable,
            "ChaCha20-Poly1305 authentication tag or AAD mismatch (DEK rotated, shredded, or row tampered)");
    return plain;
}

Result<Bytes> decrypt_aead_frame(ByteView key, ByteView frame, ByteView associated_data)
{
    return decrypt<Bytes>(key, frame, associated_data);
}

Result<SecretBytes> decrypt_secret_frame(ByteView key, ByteView frame, ByteView associated_data)
{
    return decrypt<SecretBytes>(key, frame, associated_data);
}

} // namespace vembra::crypto
