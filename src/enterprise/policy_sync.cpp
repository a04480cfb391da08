#include "enterprise/policy_sync.h"

#include "base/text.h"
#include "enterprise/org_policy.h"
#include "net/url.h"
#include "platform/secret_protector.h"
#include "storage/databases/connection.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>
#include <limits>
#include <nlohmann/json.hpp>

namespace vembra::enterprise {

using protocol::SignedPolicyEnvelope;
using storage::Connection;
using storage::OrgPolicyManifest;
using storage::Storage;

static constexpr std::string_view TENANT_SETTING = "enterprise_tenant_id";

records::RecordTable const& EnterprisePolicySyncStatus::record()
{
    using S = EnterprisePolicySyncStatus;
    using records::field;
    static records::RecordTable const table("EnterprisePolicySyncStatus", "",
        {field(&S::configured, "configured"), field(&S::tenant_id, "tenant_id"),
            field(&S::control_plane_url, "control_plane_url"), field(&S::policy_epoch, "policy_epoch"),
            field(&S::user_authz_epoch, "user_authz_epoch"), field(&S::byod_policy_mode, "byod_policy_mode"),
            field(&S::allow_personal_vault, "allow_personal_vault"),
            field(&S::read_access_locked, "read_access_locked"), field(&S::last_synced_unix, "last_synced_unix"),
            field(&S::issuer_pubkey_hex, "issuer_pubkey_hex")});
    return table;
}

Result<std::string> configured_tenant(Storage& storage)
{
    return std::string(text::trim(TRY(storage::get_setting(storage, TENANT_SETTING)).value_or("")));
}

Result<EnterprisePolicySyncStatus> enterprise_policy_sync_status(Storage& storage)
{
    storage::LocalEnterpriseState state = TRY(storage.read_system(storage::load_enterprise_state));
    return EnterprisePolicySyncStatus {
        .configured = !state.has_left() && (state.policy_epoch > 0 || !state.tenant_id.value_or("").empty()),
        .tenant_id = std::move(state.tenant_id),
        .control_plane_url = std::move(state.control_plane_url),
        .policy_epoch = state.policy_epoch,
        .user_authz_epoch = state.user_authz_epoch,
        .byod_policy_mode = state.byod_policy_mode,
        .allow_personal_vault = state.personal_vault_allowed,
        .read_access_locked = state.read_access_locked,
        .last_synced_unix = state.last_seen_unix,
        .issuer_pubkey_hex = std::move(state.issuer_public_key_hex),
    };
}

// A text without anything in it counts as none.
static std::optional<std::string> normal(std::optional<std::string> const& text)
{
    std::string_view const trimmed = text ? text::trim(*text) : std::string_view();
    return trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
}

static bool is_same_place(std::string const& one, std::string_view other)
{
    auto const first = net::parse_url(one), second = net::parse_url(std::string(other));
    return first && second && first->origin() == second->origin() && first->path == second->path;
}

static Result<void> refuse_stranger(Connection& system, std::string_view tenant, PolicySource const& source)
{
    if (tenant == NO_ORGANISATION)
        return fail(ErrorCode::Invalid, fmt::format("No organisation can be called '{}'", tenant));
    if (source.from_administrator)
        return {};
    // Where nothing is here of it, an address may have been mistyped.
    auto const known = TRY(system.first<std::string>(R"(SELECT control_plane_url FROM local_enterprise_state
        WHERE tenant_id = ?1 AND control_plane_url IS NOT NULL AND (envelope_json IS NOT NULL
            OR EXISTS(SELECT 1 FROM vault_profiles WHERE vault_id = 'org:' || ?1)
            OR EXISTS(SELECT 1 FROM local_team_spaces WHERE tenant_id = ?1)))",
        tenant));
    if (known && !is_same_place(*known, source.control_plane_url))
        return fail(ErrorCode::Invalid,
            fmt::format(
                "'{}' is reached at another control plane. Only this device's administrator can change that.", tenant));
    return {};
}

Result<void> save_local_enterprise_state(Storage& storage, ControlPlaneBinding binding)
{
    std::string const url = TRY(validate_control_plane_url(binding.control_plane_url));
    std::string const tenant(text::trim(binding.tenant_id));
    std::optional<std::string> const authority = normal(binding.authority_pubkey_hex);
    std::optional<std::string> token;
    if (binding.bearer_token)
        token = hex_encode(TRY(storage.protector().protect(bytes_of(text::trim(*binding.bearer_token)))));

    // All at once: an earlier organisation's token must never reach the new one's address.
    return storage.write_system([&](Connection& system) -> Result<void> {
        TRY(storage::ensure_local_enterprise_state_table(system));
        TRY(refuse_stranger(system, tenant, {url, binding.from_administrator}));
        // The key beside a signed policy is the one that it was signed with.
        TRY(system.run(R"(INSERT INTO local_enterprise_state
                (tenant_id, control_plane_url, issuer_pubkey_hex, registered_device_uuid) VALUES (?1, ?2, ?3, ?4)
            ON CONFLICT(tenant_id) DO UPDATE SET control_plane_url = excluded.control_plane_url,
                issuer_pubkey_hex = CASE WHEN envelope_json IS NULL
                    THEN COALESCE(excluded.issuer_pubkey_hex, issuer_pubkey_hex) ELSE issuer_pubkey_hex END,
                registered_device_uuid = COALESCE(excluded.registered_device_uuid, registered_device_uuid))",
            tenant, url, authority, binding.registered_device_uuid));
        bool const is_other = TRY(storage::get_setting(system, TENANT_SETTING)).value_or(tenant) != tenant;
        bool const is_elsewhere = TRY(storage::get_setting(system, CONTROL_PLANE_URL_SETTING)).value_or(url) != url;
        TRY(storage::set_setting(system, CONTROL_PLANE_URL_SETTING, url));
        if (token || is_other || is_elsewhere)
            TRY(storage::set_setting(system, CONTROL_PLANE_TOKEN_SETTING, token.value_or("")));
        TRY(storage::set_setting(system, TENANT_SETTING, tenant));
        if (authority || is_other)
            TRY(storage::set_setting(system, AUTHORITY_KEY_SETTING, authority.value_or("")));
        return {};
    });
}

Result<void> forget_control_plane(Storage& storage, std::string_view tenant)
{
    return storage.write_system([&](Connection& system) -> Result<void> {
        bool const has_left = TRY(system.run("UPDATE local_enterprise_state SET control_plane_url = NULL "
                                             "WHERE tenant_id = ?1 AND read_access_locked AND sealed_lease_json IS "
                                             "NULL",
            tenant));
        if (!has_left)
            return {};
        TRY(storage::end_policy(system, tenant));
        if (TRY(storage::get_setting(system, TENANT_SETTING)) != tenant)
            return {};
        for (std::string_view const setting :
            {CONTROL_PLANE_URL_SETTING, CONTROL_PLANE_TOKEN_SETTING, TENANT_SETTING, AUTHORITY_KEY_SETTING})
            TRY(system.run("DELETE FROM daemon_kv_settings WHERE setting_key = ?1", setting));
        return {};
    });
}

static std::string text_member(nlohmann::json const& policy, char const* name, std::string_view otherwise)
{
    auto const found = policy.find(name);
    return found != policy.end() && found->is_string() ? found->get<std::string>() : std::string(otherwise);
}

// What the policy says of the organisation, in the form of a manifest. Its signature is that of the policy, so it
// doesn't pass for a manifest that the organisation has signed.
static std::optional<OrgPolicyManifest> derive_manifest(
    SignedPolicyEnvelope const& envelope, std::string const& authority, int64_t now_ms)
{
    auto const policy = nlohmann::json::parse(envelope.policy_json, nullptr, false);
    if (policy.is_discarded())
        return std::nullopt;
    OrgPolicyManifest manifest {
        .manifest_id = fmt::format("hb_{}_{}", envelope.tenant_id, envelope.policy_epoch),
        .tenant_id = envelope.tenant_id,
        .organization_name = envelope.tenant_id,
        .enforce_gdpr = true,
        .enforce_soc2 = true,
        .allow_cloud_sync = false,
        .public_key_hex = authority,
        .signature_hex = envelope.ed25519_sig_hex,
        .enrolled_at_ms = now_ms,
    };
    if (!policy.is_object())
        return manifest;
    manifest.organization_name = text_member(policy, "organizationName", envelope.tenant_id);
    manifest.enforce_hipaa = text::equals_ignoring_ascii_case(text_member(policy, "complianceMode", ""), "HipaaStrict");
    manifest.allow_cloud_sync = policy.value("allowCloudLlm", nlohmann::json()) == true;
    if (auto const domains = policy.find("allowedDomains"); domains != policy.end() && domains->is_array()) {
        for (auto const& domain : *domains) {
            if (domain.is_string())
                manifest.allowed_domains.push_back(domain.get<std::string>());
        }
    }
    return manifest;
}

static Result<void> store_manifest(
    Connection& system, std::optional<OrgPolicyManifest> const& derived, TrustAnchors const& anchors)
{
    if (!derived)
        return {};
    for (OrgPolicyManifest const& known : TRY(storage::list_org_policy_manifests(system))) {
        if (text::trim(known.tenant_id) == text::trim(derived->tenant_id)
            && verify_org_policy_manifest(known, {anchors.built_in.begin(), anchors.built_in.end()}))
            return {}; // what the organisation has signed itself says more
    }
    return upsert_org_policy_manifest(system, *derived);
}

static Failure replay(uint64_t received, uint64_t stored)
{
    return fail(ErrorCode::Invalid,
        fmt::format(
            "Policy epoch replay or downgrade rejected: received epoch {} <= stored epoch {}", received, stored));
}

// The same once more, signed for a longer time.
static bool prolongs(SignedPolicyEnvelope const& envelope, SignedPolicyEnvelope known)
{
    if (envelope.expires_at_unix <= known.expires_at_unix)
        return false;
    known.issued_at_unix = envelope.issued_at_unix;
    known.expires_at_unix = envelope.expires_at_unix;
    return envelope.signed_text() == known.signed_text();
}

Result<void> apply_policy_envelope(Storage& storage, SignedPolicyEnvelope const& envelope, TrustAnchors const& anchors,
    PolicySource source, NotNewer not_newer)
{
    int64_t const now_ms = storage.clock().now_ms();
    int64_t const now = now_ms / SECOND_MS;
    std::string const tenant(text::trim(envelope.tenant_id));
    auto const trusted = TRY(authority_keys_for_policy(storage, anchors, tenant));
    std::string const authority = TRY(envelope.verify(trusted, now));
    std::string const text = records::serialize(envelope);
    auto const manifest = derive_manifest(envelope, authority, now_ms);

    return storage.write_system([&](Connection& system) -> Result<void> {
        TRY(storage::ensure_local_enterprise_state_table(system));
        TRY(refuse_stranger(system, tenant, source));
        uint64_t lowest = 0; // that the organisation still accepts
        std::optional<std::string> known_text;
        TRY(system.each(
            "SELECT policy_epoch, envelope_json FROM local_enterprise_state WHERE tenant_id = ?1",
            [&](storage::Row const& row) {
                lowest = row.get<uint64_t>(0);
                known_text = row.get<std::optional<std::string>>(1);
            },
            tenant));
        auto const known = records::deserialize<SignedPolicyEnvelope>(known_text.value_or(""));
        lowest = std::max(lowest, known ? known->policy_epoch : 0);
        if (envelope.policy_epoch < lowest)
            return not_newer == NotNewer::SaysNothingNew ? Result<void>() : replay(envelope.policy_epoch, lowest);
        if (known && envelope.policy_epoch == known->policy_epoch && !prolongs(envelope, *known)) {
            if (text != *known_text && not_newer == NotNewer::IsReplay)
                return replay(envelope.policy_epoch, known->policy_epoch);
            TRY(system.run("UPDATE local_enterprise_state SET last_seen_utc_unix = MAX(last_seen_utc_unix, ?2) "
                           "WHERE tenant_id = ?1",
                tenant, now));
            return {};
        }
        TRY(system.run(R"(INSERT INTO local_enterprise_state (tenant_id, policy_epoch, byod_policy_mode,
                allow_personal_vault, last_seen_utc_unix, envelope_json, control_plane_url, issuer_pubkey_hex)
            VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)
            ON CONFLICT(tenant_id) DO UPDATE SET policy_epoch = excluded.policy_epoch,
                byod_policy_mode = excluded.byod_policy_mode, allow_personal_vault = excluded.allow_personal_vault,
                last_seen_utc_unix = MAX(last_seen_utc_unix, excluded.last_seen_utc_unix),
                envelope_json = excluded.envelope_json, control_plane_url = excluded.control_plane_url,
                issuer_pubkey_hex = excluded.issuer_pubkey_hex)",
            tenant, int64_t(std::min(envelope.policy_epoch, uint64_t(std::numeric_limits<int64_t>::max()))),
            texts_of(envelope.byod_policy_mode).names[size_t(envelope.byod_policy_mode)], envelope.allow_personal_vault,
            now, text, source.control_plane_url, authority));
        return store_manifest(system, manifest, anchors);
    });
}

Result<void> refuse_other_organisation(Storage& storage, SignedPolicyEnvelope const& envelope)
{
    std::string const expected = TRY(configured_tenant(storage));
    if (!expected.empty() && text::trim(envelope.tenant_id) != expected)
        return fail(ErrorCode::Invalid,
            fmt::format(
                "SignedPolicyEnvelope tenant_id mismatch: expected '{}', got '{}'", expected, envelope.tenant_id));
    return {};
}

Result<EnterprisePolicySyncStatus> trigger_enterprise_policy_sync(
    Storage& storage, ControlPlane const& plane, TrustAnchors const& anchors)
{
    auto const envelope = TRY(plane.ask<SignedPolicyEnvelope>(operation::POLICY_SYNC));
    TRY(refuse_other_organisation(storage, envelope));
    TRY(apply_policy_envelope(storage, envelope, anchors, {plane.url()}, NotNewer::IsReplay));
    return enterprise_policy_sync_status(storage);
}

} // namespace vembra::enterprise
