#pragma once

#include "base/result.h"
#include "records/record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The tokens by which an organisation's identity provider says who somebody is.
namespace vembra::enterprise::oidc {

struct OidcJwkKey {
    std::string kty;
    std::optional<std::string> kid;
    std::optional<std::string> use;
    std::optional<std::string> alg;
    std::optional<std::string> n; // of RSA
    std::optional<std::string> e;
    std::optional<std::string> crv; // of an elliptic curve
    std::optional<std::string> x;
    std::optional<std::string> y;

    static records::RecordTable const& record();
};
struct OidcJwksResponse {
    std::vector<OidcJwkKey> keys;
    static records::RecordTable const& record();
};

// For whom a token is: one text, or a list.
struct Audience {
    std::vector<std::string> texts;
    std::string shown; // for the error
};
void write_value(json::Writer&, Audience const&);
Result<void> read_value(json::Reader&, Audience&);

struct OidcIdTokenClaims {
    std::string iss;
    std::string sub;
    Audience aud;
    int64_t exp = 0;
    int64_t iat = 0;
    std::optional<std::string> email;
    std::optional<bool> email_verified;
    std::optional<std::string> name;
    std::optional<std::string> preferred_username;
    std::optional<std::vector<std::string>> groups;
    std::optional<std::string> tid;
    std::optional<std::string> nonce;
    std::optional<std::string> azp; // whom it was made for, when it is for several

    static records::RecordTable const& record();
};

// What the token claims, if one of these keys signed it for this client and it holds now. Keys are never fetched: they
// come from what the organisation's authority has signed.
Result<OidcIdTokenClaims> verify_oidc_id_token(std::string_view id_token, std::string_view expected_issuer,
    std::string_view expected_client_id, std::optional<std::string> const& expected_nonce,
    std::vector<OidcJwkKey> const& jwks_keys, int64_t now_unix);

Result<Bytes> base64url_decode(std::string_view); // also takes the usual alphabet, "=" and line breaks

} // namespace vembra::enterprise::oidc

namespace vembra::records {
template <> struct ScriptType<enterprise::oidc::Audience> {
    static std::string of(std::vector<RecordTable const*>&) { return "unknown"; }
};
} // namespace vembra::records
