#pragma once

#include "auth/manager.h"
#include "auth/provider_sign_in.h"
#include "enterprise/trust.h"

#include <optional>
#include <string>
#include <string_view>

// Signing in at the organisation that the device belongs to, in the user's browser. Only what the organisation's
// authority has signed says who may vouch for whom.
namespace vembra::enterprise {

struct OidcSsoStartResult {
    std::string authorization_url;
    std::string redirect_uri;
    std::string state;

    static records::RecordTable const& record();
};

// Opens the provider's page; `ended` hears how it went on.
Result<OidcSsoStartResult> start_oidc_sso_login(
    auth::manager::AuthManager&, TrustAnchors const&, std::string const& tenant_id, auth::SignInEnded ended);

// Signs in whoever the token names.
Result<records::AuthAccount> verify_sso_against_trust_bundle(auth::manager::AuthManager&, TrustAnchors const&,
    std::string const& id_token, std::optional<std::string> const& expected_nonce, std::string const& tenant_id);

// What an administrator registers at the SAML provider.
std::string saml_sp_metadata_xml(std::string_view entity_id, std::string_view acs_url);

struct SamlRequest {
    std::string id;
    std::string relay_state;
    std::string address; // for the browser
};
Result<SamlRequest> make_saml_request(
    std::string_view idp_sso_url, std::string_view sp_entity_id, std::string_view acs_url, int64_t now_ms);

struct SamlResponse {
    std::string xml;
    std::string expected_audience;
    std::string tenant_id;
    std::optional<std::string> expected_in_response_to;
};
Result<records::AuthAccount> complete_saml_sso_login(
    auth::manager::AuthManager&, TrustAnchors const&, SamlResponse const&);

// Opens the provider's page and takes its answer, when `acs_url` is a port of this machine. Gives the page's address.
Result<std::string> start_saml_sso_login(auth::manager::AuthManager&, TrustAnchors const&,
    std::string const& idp_sso_url, std::string const& sp_entity_id, std::string const& acs_url,
    std::string const& tenant_id, auth::SignInEnded ended);

} // namespace vembra::enterprise
