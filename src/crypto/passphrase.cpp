#include "crypto/passphrase.h"

#include <argon2.h>
#include <fmt/format.h>
#include <sodium.h>

namespace vembra::crypto {

static constexpr size_t SALT_SIZE = 16;
static constexpr size_t NONCE_SIZE = crypto_aead_xchacha20poly1305_ietf_NPUBBYTES;
static constexpr size_t TAG_SIZE = crypto_aead_xchacha20poly1305_ietf_ABYTES;

static Result<SecretBytes> derive(std::string_view passphrase, ByteView salt)
{
    SecretBytes key(crypto_aead_xchacha20poly1305_ietf_KEYBYTES);
    int const failure = argon2id_hash_raw(PassphraseSeal::PASSES, PassphraseSeal::MEMORY_KIB, PassphraseSeal::LANES,
        passphrase.data(), passphrase.size(), salt.data(), salt.size(), key.data(), key.size());
    if (failure != ARGON2_OK)
        return fail(
            ErrorCode::Failed, fmt::format("Argon2id key derivation failed: {}", argon2_error_message(failure)));
    return key;
}

static Bytes random(size_t size)
{
    Bytes bytes(size);
    randombytes_buf(bytes.data(), size);
    return bytes;
}

Result<PassphraseSeal> PassphraseSeal::make(
    std::string_view passphrase, SecretBytes const& key, ByteView associated_data)
{
    PassphraseSeal seal {random(SALT_SIZE), random(NONCE_SIZE), Bytes(key.size() + TAG_SIZE)};
    SecretBytes const outer = TRY(derive(passphrase, seal.salt));
    crypto_aead_xchacha20poly1305_ietf_encrypt(seal.sealed.data(), nullptr, key.data(), key.size(),
        associated_data.data(), associated_data.size(), nullptr, seal.nonce.data(), outer.data());
    return seal;
}

Result<SecretBytes> PassphraseSeal::open(std::string_view passphrase, ByteView associated_data) const
{
    if (nonce.size() != NONCE_SIZE)
        return fail(
            ErrorCode::Unreadable, fmt::format("Invalid nonce length: expected {}, got {}", NONCE_SIZE, nonce.size()));
    SecretBytes const outer = TRY(derive(passphrase, salt));
    SecretBytes key(sealed.size() < TAG_SIZE ? 0 : sealed.size() - TAG_SIZE);
    if (sealed.size() < TAG_SIZE
        || crypto_aead_xchacha20poly1305_ietf_decrypt(key.data(), nullptr, nullptr, sealed.data(), sealed.size(),
               associated_data.data(), associated_data.size(), nonce.data(), outer.data())
            != 0)
        return fail(
            ErrorCode::Invalid, "Failed to unwrap DEK: incorrect passphrase, corrupted data, or vault AAD mismatch");
    return key;
}

} // namespace vembra::crypto
