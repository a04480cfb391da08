// OpenSSL has these messages from version 3.2 on; Debian 12 has 3.0.
#include "crypto/hpke.h"

#include "crypto/aead.h"
#include "crypto/hmac.h"

#include <sodium.h>

namespace vembra::crypto {

// The numbers of the algorithms, behind "KEM" and "HPKE".
static constexpr uint8_t KEM_SUITE[] = {'K', 'E', 'M', 0x00, 0x20};
static constexpr uint8_t HPKE_SUITE[] = {'H', 'P', 'K', 'E', 0x00, 0x20, 0x00, 0x01, 0x00, 0x03};

static SecretBytes secret_hmac(ByteView key, ByteView message)
{
    Digest digest = hmac_sha256(key, message);
    SecretBytes secret(digest);
    sodium_memzero(digest.data(), digest.size());
    return secret;
}

static SecretBytes joined(std::initializer_list<ByteView> parts)
{
    size_t size = 0;
    for (ByteView part : parts)
        size += part.size();
    SecretBytes all(size);
    uint8_t* end = all.data();
    for (ByteView part : parts)
        end = std::copy(part.begin(), part.end(), end);
    return all;
}

static SecretBytes extract(ByteView suite, ByteView salt, std::string_view label, ByteView material)
{
    return secret_hmac(salt, joined({bytes_of("HPKE-v1"), suite, bytes_of(label), material}).view());
}

// Nothing here is longer than one digest.
static SecretBytes expand(ByteView suite, SecretBytes const& key, std::string_view label, ByteView info, uint8_t size)
{
    uint8_t const length[] = {0, size};
    uint8_t const counter[] = {1};
    SecretBytes const block =
        secret_hmac(key.view(), joined({length, bytes_of("HPKE-v1"), suite, bytes_of(label), info, counter}).view());
    return SecretBytes(block.view().first(size));
}

struct MessageKey {
    SecretBytes key;
    SecretBytes nonce;
};

static Result<MessageKey> message_key(
    ByteView own_private_key, ByteView other_public_key, ByteView passing_key, ByteView recipient, ByteView info)
{
    SecretBytes shared_point(X25519_KEY_SIZE);
    if (crypto_scalarmult(shared_point.data(), own_private_key.data(), other_public_key.data()) != 0)
        return fail(ErrorCode::Unreadable, "This X25519 key shares nothing with anybody");
    SecretBytes const both = joined({passing_key, recipient});
    SecretBytes const shared =
        expand(KEM_SUITE, extract(KEM_SUITE, {}, "eae_prk", shared_point.view()), "shared_secret", both.view(), 32);

    uint8_t const base_mode[] = {0};
    SecretBytes const no_shared_key = extract(HPKE_SUITE, {}, "psk_id_hash", {});
    SecretBytes const info_hash = extract(HPKE_SUITE, {}, "info_hash", info);
    SecretBytes const context = joined({base_mode, no_shared_key.view(), info_hash.view()});
    SecretBytes const secret = extract(HPKE_SUITE, shared.view(), "secret", {});
    return MessageKey {.key = expand(HPKE_SUITE, secret, "key", context.view(), 32),
        .nonce = expand(HPKE_SUITE, secret, "base_nonce", context.view(), AEAD_NONCE_SIZE)};
}

Result<X25519PublicKey> x25519_public_key(ByteView private_key)
{
    X25519PublicKey key {};
    if (private_key.size() != X25519_KEY_SIZE || crypto_scalarmult_base(key.data(), private_key.data()) != 0)
        return fail(ErrorCode::Invalid, "An X25519 key has 32 bytes");
    return key;
}

Result<Bytes> hpke_seal(ByteView public_key, ByteView info, ByteView associated_data, ByteView plain)
{
    if (public_key.size() != X25519_KEY_SIZE)
        return fail(ErrorCode::Invalid, "An X25519 key has 32 bytes");
    SecretBytes const passing = SecretBytes::random(X25519_KEY_SIZE);
    X25519PublicKey const passing_public = TRY(x25519_public_key(passing.view()));
    MessageKey const made = TRY(message_key(passing.view(), public_key, passing_public, public_key, info));
    Bytes message(passing_public.begin(), passing_public.end());
    Bytes const sealed = TRY(aead_seal_with_nonce(made.key.view(), made.nonce.view(), plain, associated_data));
    message.insert(message.end(), sealed.begin(), sealed.end());
    return message;
}

Result<SecretBytes> hpke_open(ByteView private_key, ByteView info, ByteView associated_data, ByteView message)
{
    if (message.size() < X25519_KEY_SIZE + AEAD_TAG_SIZE)
        return fail(ErrorCode::Unreadable, "HPKE payload too short");
    X25519PublicKey const own_public = TRY(x25519_public_key(private_key));
    ByteView const passing = message.first(X25519_KEY_SIZE);
    MessageKey const made = TRY(message_key(private_key, passing, passing, own_public, info));
    SecretBytes const frame = joined({made.nonce.view(), message.subspan(X25519_KEY_SIZE)});
    auto plain = decrypt_secret_frame(made.key.view(), frame.view(), associated_data);
    if (!plain)
        return fail(ErrorCode::Unreadable, "HPKE AEAD decryption failed");
    return plain;
}

} // namespace vembra::crypto
