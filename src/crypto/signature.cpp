#include "crypto/signature.h"

#include <sodium.h>

namespace vembra::crypto {

bool verify_signature(ByteView public_key, ByteView message, ByteView signature)
{
    return public_key.size() == crypto_sign_PUBLICKEYBYTES && signature.size() == crypto_sign_BYTES
        && crypto_sign_verify_detached(signature.data(), message.data(), message.size(), public_key.data()) == 0;
}

} // namespace vembra::crypto
