#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

namespace vembra::crypto {

// A frame is a fresh 12-byte nonce, the ChaCha20-Poly1305 ciphertext and its 16-byte tag. It opens only with the key
// and the associated data that it was sealed with.
inline constexpr size_t AEAD_NONCE_SIZE = 12;
inline constexpr size_t AEAD_TAG_SIZE = 16;

Result<Bytes> aead_seal_with_aad(ByteView key, ByteView plain, ByteView associated_data);
Result<Bytes> decrypt_aead_frame(ByteView key, ByteView frame, ByteView associated_data);
// The same with the nonce kept apart, for formats that have a place of their own for it. A nonce is used once.
Result<Bytes> aead_seal_with_nonce(ByteView key, ByteView nonce, ByteView plain, ByteView associated_data);
Result<Bytes> aead_open_with_nonce(ByteView key, ByteView nonce, ByteView sealed, ByteView associated_data);
// The same for key material, which never leaves locked memory.
Result<SecretBytes> decrypt_secret_frame(ByteView key, ByteView frame, ByteView associated_data);

} // namespace vembra::crypto
