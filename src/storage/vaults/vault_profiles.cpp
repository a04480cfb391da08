#include "storage/vaults/vault_profiles.h"

#include "storage/databases/record_rows.h"
#include "storage/program/audit_log.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"
#include "storage/vaults/isolated_vaults.h"
#include "storage/vaults/vault_keys.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace vembra::storage {

using records::VaultProfile;

static Result<std::vector<VaultProfile>> load_profiles(
    Connection& system, std::string_view conditions, auto const&... args)
{
    std::vector<VaultProfile> profiles = TRY(load<VaultProfile>(system, nullptr, conditions, args...));
    for (VaultProfile& profile : profiles)
        profile.key_generation = std::max<uint64_t>(profile.key_generation, 1);
    return profiles;
}

Result<VaultProfile> get_vault_profile(Storage& storage, VaultId const& vault)
{
    return storage.read_system([&](Connection& system) -> Result<VaultProfile> {
        std::vector<VaultProfile> found = TRY(load_profiles(system, "WHERE vault_id = ?1", vault.text()));
        if (found.empty())
            return fail(ErrorCode::NoRow, "SQLite error: Query returned no rows");
        return std::move(found.front());
    });
}

// An organisation's policy makes the rules of its vaults stricter, never laxer.
static Result<void> apply_policy(Storage& storage, VaultId const& vault, VaultProfile& profile)
{
    if (!vault.is_isolated())
        return {};
    auto const state =
        TRY(storage.read_system([&](Connection& system) { return load_enterprise_state_of(system, vault); }));
    auto const envelope = records::deserialize<protocol::SignedPolicyEnvelope>(state.envelope_json.value_or(""));
    auto const policy = nlohmann::json::parse(envelope ? envelope->policy_json : "", nullptr, false);
    if (!policy.is_object())
        return {};
    auto const wanted = policy.find("complianceMode");
    ComplianceMode const mode = wanted != policy.end() && wanted->is_string()
        ? parse_compliance_mode(wanted->get_ref<std::string const&>())
        : ComplianceMode::Standard;
    if (mode != ComplianceMode::Standard && profile.compliance_mode != ComplianceMode::HipaaStrict)
        profile.compliance_mode = mode;
    if (policy.value("allowCloudLlm", nlohmann::json()) == false)
        profile.allow_cloud_llm = false;
    return {};
}

VaultProfile vault_profile_in_force(Storage& storage, VaultId const& vault)
{
    auto const stored = get_vault_profile(storage, vault);
    VaultProfile profile = stored.value_or(VaultProfile {.vault_id = vault.text(), .display_name = "Personal Vault"});
    bool const is_known = stored || stored.error().code == ErrorCode::NoRow;
    if (!is_known || !apply_policy(storage, vault, profile)) {
        profile.compliance_mode = ComplianceMode::HipaaStrict;
        profile.allow_cloud_llm = false;
    }
    return profile;
}

Result<std::vector<VaultProfile>> list_vault_profiles(Storage& storage)
{
    return storage.read_system([](Connection& system) { return load_profiles(system, "ORDER BY created_at_ms ASC"); });
}

// A vault whose key was destroyed together with its data holds an empty text, and starts anew.
static constexpr char UPSERT[] = R"(INSERT INTO vault_profiles
        (vault_id, display_name, vault_kind, compliance_mode, retention_days, allow_cloud_llm, sync_provider,
        key_generation, created_at_ms, updated_at_ms, dek_wrapped_hex)
    VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11)
    ON CONFLICT(vault_id) DO UPDATE SET
        display_name = excluded.display_name,
        vault_kind = excluded.vault_kind,
        compliance_mode = excluded.compliance_mode,
        retention_days = excluded.retention_days,
        allow_cloud_llm = excluded.allow_cloud_llm,
        sync_provider = excluded.sync_provider,
        updated_at_ms = excluded.updated_at_ms,
        dek_wrapped_hex = CASE dek_wrapped_hex WHEN '' THEN excluded.dek_wrapped_hex ELSE dek_wrapped_hex END)";

Result<void> upsert_vault_profile(Storage& storage, VaultProfile const& profile, std::optional<SecretBytes> key)
{
    VaultId const vault(profile.vault_id);
    // What its organisation lends is known once it has been asked for the vault.
    TRY(storage.isolated_vaults().open(vault, Missing::LeaveMissing));
    std::string const stored = TRY(storage.keys().stored_form_for_new(vault, std::move(key)));
    TRY(storage.write_system([&](Connection& system) {
        return system.run(UPSERT, vault.text(), profile.display_name, records::to_column(profile.kind),
            records::to_column(profile.compliance_mode), profile.retention_days, profile.allow_cloud_llm,
            profile.sync_provider, std::max<uint64_t>(profile.key_generation, 1), profile.created_at_ms,
            profile.updated_at_ms, stored);
    }));
    TRY(storage.sync_system());
    return vault.is_isolated() ? ensure_vault_audit_genesis(storage, vault) : Result<void>();
}

} // namespace vembra::storage
