#include "auth/pkce.h"

#include "base/secret_bytes.h"
#include "crypto/hash.h"

#include <sodium.h>

namespace vembra::auth::pkce {

std::string base64url_encode(ByteView bytes)
{
    constexpr int VARIANT = sodium_base64_VARIANT_URLSAFE_NO_PADDING;
    std::string text(sodium_base64_encoded_len(bytes.size(), VARIANT), '\0');
    sodium_bin2base64(text.data(), text.size(), bytes.data(), bytes.size(), VARIANT);
    text.pop_back(); // the zero behind it
    return text;
}

PkcePair generate_pkce_pair()
{
    PkcePair pair;
    pair.code_verifier = base64url_encode(SecretBytes::random(32).view());
    pair.code_challenge = base64url_encode(crypto::sha256(bytes_of(pair.code_verifier)));
    pair.state = base64url_encode(SecretBytes::random(16).view());
    return pair;
}

} // namespace vembra::auth::pkce
