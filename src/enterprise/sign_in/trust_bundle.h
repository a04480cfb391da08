#pragma once

#include "enterprise/sign_in/id_token.h"
#include "enterprise/trust.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

// Whom an organisation lets sign its members in. Its authority has signed that.
struct OrgSsoTrustBundle {
    std::string manifest_id;
    std::string tenant_id;
    std::optional<std::string> saml_idp_x509_cert_pem;
    std::optional<std::string> saml_expected_audience;
    std::optional<std::string> oidc_issuer;
    std::optional<std::string> oidc_client_id;
    std::optional<oidc::OidcJwksResponse> oidc_jwks;
    std::string public_key_hex;
    std::string signature_hex;
    int64_t issued_at_ms = 0;

    static records::RecordTable const& record();
    std::string signed_text() const;
};

Result<void> verify_org_sso_trust_bundle(OrgSsoTrustBundle const&, TrustAnchors const&);

// Takes over a bundle for an organisation whose manifest this device has.
Result<OrgSsoTrustBundle> enroll_org_sso_trust_bundle(
    storage::Storage&, TrustAnchors const&, std::string_view bundle_json);

// What counts for a tenant: the bundle that was enrolled, or else what its signed policy says. Both are checked anew.
Result<OrgSsoTrustBundle> resolve_sso_trust_bundle(storage::Storage&, TrustAnchors const&, std::string_view tenant_id);

// The address at which the organisation's SAML provider signs people in, and what this program is called there. Only a
// signed policy tells them.
struct SamlProvider {
    std::string sso_url;
    std::string sp_entity_id;
};
std::optional<SamlProvider> find_saml_provider(storage::Storage&, TrustAnchors const&, std::string_view tenant_id);

} // namespace vembra::enterprise
