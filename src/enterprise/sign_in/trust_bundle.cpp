#include "enterprise/sign_in/trust_bundle.h"

#include "base/text.h"
#include "enterprise/org_policy.h"
#include "protocol/signed_policy.h"
#include "storage/databases/connection.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using records::field;
using storage::OrgPolicyManifest;
using storage::Storage;

records::RecordTable const& OrgSsoTrustBundle::record()
{
    using B = OrgSsoTrustBundle;
    static records::RecordTable const table("OrgSsoTrustBundle", "",
        {
            field(&B::manifest_id, "manifest_id"),
            field(&B::tenant_id, "tenant_id"),
            field(&B::saml_idp_x509_cert_pem, "").as("samlIdpX509CertPem"),
            field(&B::saml_expected_audience, "saml_expected_audience"),
            field(&B::oidc_issuer, "oidc_issuer"),
            field(&B::oidc_client_id, "oidc_client_id"),
            field(&B::oidc_jwks, "oidc_jwks"),
            field(&B::public_key_hex, "public_key_hex"),
            field(&B::signature_hex, "signature_hex"),
            field(&B::issued_at_ms, "issued_at_ms"),
        });
    return table;
}

// With the keys in the order of their bytes; those of a web key have an order of their own.
std::string OrgSsoTrustBundle::signed_text() const
{
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    writer.member("issued_at_ms", issued_at_ms);
    writer.member("manifest_id", manifest_id);
    writer.member("oidc_client_id", oidc_client_id);
    writer.member("oidc_issuer", oidc_issuer);
    writer.key("oidc_jwks");
    records::write_value(writer, oidc_jwks);
    writer.member("saml_expected_audience", saml_expected_audience);
    writer.member("saml_idp_x509_cert_pem", saml_idp_x509_cert_pem);
    writer.member("tenant_id", tenant_id);
    writer.end_object();
    return text;
}

static std::vector<std::string> authorities(TrustAnchors const& anchors)
{
    return {anchors.built_in.begin(), anchors.built_in.end()};
}

Result<void> verify_org_sso_trust_bundle(OrgSsoTrustBundle const& bundle, TrustAnchors const& anchors)
{
    std::string const text = bundle.signed_text();
    return verify_authority(
        {bundle.tenant_id, bundle.public_key_hex, bundle.signature_hex, text}, authorities(anchors));
}

static std::string setting_of(std::string_view tenant)
{
    return "org_sso_trust_bundle:" + std::string(tenant);
}

static Result<std::optional<OrgPolicyManifest>> load_org_policy_manifest(Storage& storage, std::string_view tenant)
{
    auto all = TRY(storage.read_system(storage::list_org_policy_manifests));
    auto const found = std::ranges::find(all, tenant, &OrgPolicyManifest::tenant_id);
    return found == all.end() ? std::nullopt : std::optional(std::move(*found));
}

Result<OrgSsoTrustBundle> enroll_org_sso_trust_bundle(
    Storage& storage, TrustAnchors const& anchors, std::string_view bundle_json)
{
    auto bundle = records::deserialize<OrgSsoTrustBundle>(bundle_json);
    if (!bundle)
        return fail(bundle.error().prefixed("Invalid OrgSsoTrustBundle JSON: "));
    if (auto const verified = verify_org_sso_trust_bundle(*bundle, anchors); !verified)
        return fail(verified.error().prefixed("Org SSO trust bundle verification failed: "));
    auto const manifest = load_org_policy_manifest(storage, bundle->tenant_id);
    if (!manifest)
        return fail(manifest.error().prefixed("Failed to read org policy manifest for tenant: "));
    if (!*manifest)
        return fail(ErrorCode::NotFound,
            fmt::format(
                "Cannot enroll SSO trust bundle for '{}': no signed OrgPolicyManifest enrolled", bundle->tenant_id));
    if (auto const verified = verify_org_policy_manifest(**manifest, authorities(anchors)); !verified)
        return fail(verified.error().prefixed("Stored org policy manifest verification failed: "));
    if (bundle->manifest_id != (*manifest)->manifest_id)
        return fail(ErrorCode::Invalid,
            fmt::format("SSO trust bundle manifest_id '{}' does not match enrolled manifest '{}'", bundle->manifest_id,
                (*manifest)->manifest_id));
    std::string const setting = setting_of(text::trim(bundle->tenant_id));
    // An earlier one may name a provider that the organisation trusts no longer.
    auto const known =
        records::deserialize<OrgSsoTrustBundle>(TRY(storage::get_setting(storage, setting)).value_or(""));
    if (known && known->issued_at_ms > bundle->issued_at_ms && verify_org_sso_trust_bundle(*known, anchors))
        return fail(ErrorCode::Invalid, "A newer SSO trust bundle is here already");
    if (auto const stored = storage::set_setting(storage, setting, records::serialize(*bundle)); !stored)
        return fail(stored.error().prefixed("Failed to store OrgSsoTrustBundle: "));
    storage::note_audit_event(storage, VaultId("org:" + bundle->tenant_id), "ORG_SSO_TRUST_ENROLLED",
        fmt::format("Enrolled signed SSO trust bundle for tenant '{}' (manifest_id={})", bundle->tenant_id,
            bundle->manifest_id));
    return bundle;
}

namespace {

// The part of an organisation's policy that is about signing in.
struct EnterpriseSsoPolicyConfig {
    bool saml_enabled = false;
    std::optional<std::string> saml_idp_entity_id;
    std::optional<std::string> saml_idp_sso_url;
    std::optional<std::string> saml_idp_x509_cert_pem;
    std::optional<std::string> saml_sp_entity_id;
    bool oidc_enabled = false;
    std::optional<std::string> oidc_issuer;
    std::optional<std::string> oidc_client_id;
    std::optional<std::string> oidc_jwks_json;

    static records::RecordTable const& record()
    {
        using C = EnterpriseSsoPolicyConfig;
        static records::RecordTable const table("EnterpriseSsoPolicyConfig", "",
            {
                field(&C::saml_enabled, "saml_enabled").or_default(),
                field(&C::saml_idp_entity_id, "saml_idp_entity_id"),
                field(&C::saml_idp_sso_url, "saml_idp_sso_url"),
                field(&C::saml_idp_x509_cert_pem, "").as("samlIdpX509CertPem"),
                field(&C::saml_sp_entity_id, "saml_sp_entity_id"),
                field(&C::oidc_enabled, "oidc_enabled").or_default(),
                field(&C::oidc_issuer, "oidc_issuer"),
                field(&C::oidc_client_id, "oidc_client_id"),
                field(&C::oidc_jwks_json, "oidc_jwks_json"),
            });
        return table;
    }
};

struct SignedConfig {
    EnterpriseSsoPolicyConfig config;
    std::string signer; // of the policy that it stands in
};

// The member of the policy's document, as it stands there.
Result<std::optional<std::string>> member(std::string const& document, std::string_view name)
{
    json::Reader reader(document);
    std::optional<std::string> found;
    if (reader.peek() == json::Reader::Kind::Object) {
        TRY(reader.object([&](std::string_view key) -> Result<void> {
            if (key != name)
                return reader.skip();
            found = std::string(TRY(reader.raw()));
            return {};
        }));
    } else {
        TRY(reader.skip());
    }
    TRY(reader.finish());
    return found;
}

// What the tenant's own signed policy says, if it has one.
Result<std::optional<SignedConfig>> config_in_policy(Storage& storage, std::string const& tenant)
{
    std::optional<std::string> envelope_json, issuer;
    TRY(storage.read_system([&](storage::Connection& system) -> Result<void> {
        return system.each(
            "SELECT envelope_json, issuer_pubkey_hex FROM local_enterprise_state WHERE tenant_id = ?1",
            [&](storage::Row const& row) {
                envelope_json = row.get<std::optional<std::string>>(0);
                issuer = row.get<std::optional<std::string>>(1);
            },
            tenant);
    }));
    if (!envelope_json || !issuer)
        return std::nullopt;
    auto const envelope = records::deserialize<protocol::SignedPolicyEnvelope>(*envelope_json);
    if (!envelope)
        return fail(envelope.error().prefixed("Invalid stored envelope_json: "));
    if (text::trim(envelope->tenant_id) != tenant)
        return fail(ErrorCode::Invalid,
            fmt::format(
                "Stored SignedPolicyEnvelope tenant mismatch: expected '{}', got '{}'", tenant, envelope->tenant_id));
    if (auto const verified = envelope->verify({*issuer}, storage.clock().now_ms() / SECOND_MS); !verified)
        return fail(verified.error().prefixed("Stored SignedPolicyEnvelope signature verification failed: "));
    auto const stated = member(envelope->policy_json, "ssoConfig");
    if (!stated)
        return fail(stated.error().prefixed("Invalid policy_json in SignedPolicyEnvelope: "));
    if (!*stated)
        return std::nullopt;
    auto config = records::deserialize<EnterpriseSsoPolicyConfig>(**stated);
    if (!config)
        return fail(config.error().prefixed("Invalid ssoConfig in SignedPolicyEnvelope: "));
    return SignedConfig {std::move(*config), std::move(*issuer)};
}

Failure reject(std::string reason)
{
    return fail(ErrorCode::Invalid, "Enterprise SSO rejected: " + std::move(reason));
}

// Whoever signed a policy may still not be whom this device believes in matters of signing in.
Result<void> check_signer(Storage& storage, TrustAnchors const& anchors, std::string const& signer,
    std::optional<OrgPolicyManifest> const& manifest)
{
    auto const is_signer = [&](std::string_view key) {
        return text::equals_ignoring_ascii_case(text::trim(signer), text::trim(key));
    };
    auto const setting = storage::get_setting(storage, AUTHORITY_KEY_SETTING);
    if (!setting)
        return fail(setting.error().prefixed("Failed to read enterprise_authority_pubkey_hex: "));
    std::string const configured(text::trim(setting->value_or("")));
    if (!configured.empty() && !is_signer(configured) && !is_signer(anchors.built_in[0]))
        return reject(
            fmt::format("SignedPolicyEnvelope signer '{}' does not match configured Control Plane authority", signer));
    if (manifest && !is_signer(manifest->public_key_hex))
        return reject(
            fmt::format("SignedPolicyEnvelope signer '{}' does not match enrolled OrgPolicyManifest key", signer));
    if (configured.empty() && !manifest && !std::ranges::any_of(anchors.built_in, is_signer))
        return reject(
            fmt::format("SignedPolicyEnvelope signer '{}' is untrusted without an enrolled manifest", signer));
    return {};
}

Result<OrgSsoTrustBundle> check_enrolled(std::string const& stored, TrustAnchors const& anchors,
    std::string const& tenant, std::optional<OrgPolicyManifest> const& manifest)
{
    if (!manifest)
        return reject(fmt::format("no signed OrgPolicyManifest enrolled for tenant '{}'", tenant));
    if (auto const verified = verify_org_policy_manifest(*manifest, authorities(anchors)); !verified)
        return reject("enrolled manifest failed signature verification: " + verified.error().message);
    auto bundle = records::deserialize<OrgSsoTrustBundle>(stored);
    if (!bundle)
        return fail(bundle.error().prefixed(fmt::format("Corrupted OrgSsoTrustBundle for tenant '{}': ", tenant)));
    if (bundle->tenant_id != tenant || bundle->manifest_id != manifest->manifest_id)
        return reject(fmt::format("trust bundle tenant/manifest binding mismatch for '{}'", tenant));
    if (auto const verified = verify_org_sso_trust_bundle(*bundle, anchors); !verified)
        return reject("trust bundle failed signature verification: " + verified.error().message);
    return bundle;
}

} // namespace

Result<OrgSsoTrustBundle> resolve_sso_trust_bundle(
    Storage& storage, TrustAnchors const& anchors, std::string_view tenant_id)
{
    std::string const tenant(text::trim(tenant_id));
    if (tenant.empty())
        return fail(ErrorCode::Invalid, "Enterprise SSO requires a non-empty tenant_id");
    auto const manifest = load_org_policy_manifest(storage, tenant);
    if (!manifest)
        return fail(manifest.error().prefixed("Failed to read org policy manifest: "));
    auto const stored = storage::get_setting(storage, setting_of(tenant));
    if (!stored)
        return fail(stored.error().prefixed("Failed to read OrgSsoTrustBundle: "));
    if (*stored)
        return check_enrolled(**stored, anchors, tenant, *manifest);

    auto const found = config_in_policy(storage, tenant);
    if (!found)
        return reject(found.error().message);
    if (!*found) {
        if (!*manifest)
            return reject(
                fmt::format("no signed OrgPolicyManifest or SignedPolicyEnvelope enrolled for tenant '{}'", tenant));
        if (auto const verified = verify_org_policy_manifest(**manifest, authorities(anchors)); !verified)
            return reject("enrolled manifest failed signature verification: " + verified.error().message);
        return reject(fmt::format(
            "no signed OrgSsoTrustBundle or SignedPolicyEnvelope SSO config enrolled for tenant '{}'", tenant));
    }
    auto const& [config, signer] = **found;
    TRY(check_signer(storage, anchors, signer, *manifest));
    auto jwks = records::deserialize<oidc::OidcJwksResponse>(config.oidc_jwks_json.value_or(""));
    return OrgSsoTrustBundle {
        .manifest_id = *manifest ? (*manifest)->manifest_id : "env_" + tenant,
        .tenant_id = tenant,
        .saml_idp_x509_cert_pem = config.saml_idp_x509_cert_pem,
        .saml_expected_audience = config.saml_sp_entity_id,
        .oidc_issuer = config.oidc_issuer,
        .oidc_client_id = config.oidc_client_id,
        .oidc_jwks = jwks ? std::optional(std::move(*jwks)) : std::nullopt,
        .public_key_hex = signer,
        .signature_hex = *manifest ? (*manifest)->signature_hex : "",
        .issued_at_ms = *manifest ? (*manifest)->enrolled_at_ms : storage.clock().now_ms(),
    };
}

std::optional<SamlProvider> find_saml_provider(
    Storage& storage, TrustAnchors const& anchors, std::string_view tenant_id)
{
    auto const found = config_in_policy(storage, std::string(text::trim(tenant_id)));
    auto const manifest = load_org_policy_manifest(storage, text::trim(tenant_id));
    if (!found || !*found || !manifest || !check_signer(storage, anchors, (*found)->signer, *manifest))
        return std::nullopt;
    EnterpriseSsoPolicyConfig const& config = (*found)->config;
    if (!config.saml_enabled || !config.saml_idp_sso_url || !config.saml_sp_entity_id)
        return std::nullopt;
    return SamlProvider {*config.saml_idp_sso_url, *config.saml_sp_entity_id};
}

} // namespace vembra::enterprise
