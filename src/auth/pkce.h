#pragma once

#include "base/hex.h"

#include <string>

// How a sign-in in the browser is tied to the program that began it (RFC 7636).
namespace vembra::auth::pkce {

struct PkcePair {
    std::string code_verifier; // a secret until the code is exchanged
    std::string code_challenge;
    std::string code_challenge_method = "S256";
    std::string state; // comes back with the answer, and tells it from others
};
PkcePair generate_pkce_pair();

std::string base64url_encode(ByteView); // without "=" at its end

} // namespace vembra::auth::pkce
