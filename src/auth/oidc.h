#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "net/endpoints.h"
#include "records/record.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::net {
class HttpClient;
struct HttpResponse;
} // namespace vembra::net

// What Google and Microsoft know this program by, and what their token endpoints answer.
namespace vembra::auth::oidc {

// All of these are looked up anew each time, in the environment and in the folder "keys" of the program's data, where
// the providers' own files can be put.
Result<std::string> google_client_id(std::optional<std::string> const& chosen = {});
std::optional<std::string> google_client_secret();
Result<std::string> microsoft_client_config(std::optional<std::string> const& chosen = {});
std::string microsoft_tenant(); // "common" lets in accounts of all kinds

struct TokenResponse {
    std::string access_token;
    std::optional<std::string> token_type;
    std::optional<int64_t> expires_in; // seconds
    std::optional<std::string> refresh_token;
    std::optional<std::string> scope;
    std::optional<std::string> id_token;

    static records::RecordTable const& record();
    std::optional<int64_t> expires_at_ms(int64_t now_ms) const;
};

// The portal keeps the secret that Google wants to see beside a code or a refresh token.
struct GoogleDesktopBrokerRequest {
    std::string provider = "google";
    std::string grant_type;
    std::string client_id;
    std::optional<std::string> code;
    std::optional<std::string> code_verifier;
    std::optional<std::string> redirect_uri;
    std::optional<std::string> refresh_token;

    static records::RecordTable const& record();
};
inline constexpr std::string_view GOOGLE_BROKER_PATH = "/api/account/auth/desktop-exchange";
Result<TokenResponse> exchange_google_code_via_broker(net::HttpClient&, std::string const& broker,
    GoogleDesktopBrokerRequest const&, std::string_view context, net::Endpoints const&);

// A token endpoint's answer to a form. `provider` and `purpose` are for its errors: "Google", "token exchange". What an
// endpoint says when all went well is never quoted, since it holds the tokens.
Result<TokenResponse> request_tokens(net::HttpClient&, std::string const& url, std::string form,
    std::string_view provider, std::string_view purpose, net::Endpoints const&);

std::string http_error_text(int status, std::string_view body, std::string_view context, net::Endpoints const&);

} // namespace vembra::auth::oidc
