#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <array>

// Messages that only the holder of one X25519 key can read: HPKE (RFC 9180) in its base mode, with HKDF-SHA256 and
// ChaCha20-Poly1305. A message is the sender's passing public key, the ciphertext and its 16-byte tag.
namespace vembra::crypto {

inline constexpr size_t X25519_KEY_SIZE = 32;
using X25519PublicKey = std::array<uint8_t, X25519_KEY_SIZE>;

Result<X25519PublicKey> x25519_public_key(ByteView private_key);

// `info` says what the message is for, and `associated_data` what it belongs to: it opens with the same two only.
Result<Bytes> hpke_seal(ByteView public_key, ByteView info, ByteView associated_data, ByteView plain);
Result<SecretBytes> hpke_open(ByteView private_key, ByteView info, ByteView associated_data, ByteView message);

} // namespace vembra::crypto
