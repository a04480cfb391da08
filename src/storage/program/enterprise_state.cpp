#include "storage/program/enterprise_state.h"

#include "base/text.h"
#include "records/record.h"
#include "storage/databases/connection.h"
#include "storage/databases/schema.h"

#include <algorithm>

namespace vembra::storage {

static ByodPolicyMode parse_byod_policy_mode(std::string_view text)
{
    std::string const word = text::ascii_lower(text::trim(text));
    if (word == "managed_only" || word == "managedonly")
        return ByodPolicyMode::ManagedOnly;
    if (word == "zero_disk_byod" || word == "zerodiskbyod")
        return ByodPolicyMode::ZeroDiskByod;
    return ByodPolicyMode::AttestedByod;
}

records::RecordTable const& OrgPolicyManifest::record()
{
    using M = OrgPolicyManifest;
    using records::field;
    static records::RecordTable const table("OrgPolicyManifest", "",
        {
            field(&M::manifest_id, "manifest_id"),
            field(&M::tenant_id, "tenant_id"),
            field(&M::organization_name, "organization_name"),
            field(&M::allowed_domains, "allowed_domains"),
            field(&M::enforce_hipaa, "enforce_hipaa"),
            field(&M::enforce_gdpr, "enforce_gdpr"),
            field(&M::enforce_soc2, "enforce_soc2"),
            field(&M::allow_cloud_sync, "allow_cloud_sync"),
            field(&M::restricted_repo_patterns, "restricted_repo_patterns"),
            field(&M::restricted_path_prefixes, "restricted_path_prefixes"),
            field(&M::public_key_hex, "public_key_hex"),
            field(&M::signature_hex, "signature_hex"),
            field(&M::enrolled_at_ms, "enrolled_at_ms").never_null(),
        });
    return table;
}

static uint64_t epoch(int64_t stored)
{
    return uint64_t(std::max<int64_t>(stored, 0));
}

// The schema script makes the table without the columns that enrolment adds: without them nothing was ever decided.
static Result<bool> was_ever_enrolled(Connection& system)
{
    return system.one<bool>("SELECT EXISTS(SELECT 1 FROM pragma_table_info('local_enterprise_state') WHERE name = "
                            "'issuer_pubkey_hex')");
}

static Result<std::vector<LocalEnterpriseState>> list_states(
    Connection& system, std::optional<std::string> const& tenant)
{
    std::vector<LocalEnterpriseState> states;
    if (!TRY(was_ever_enrolled(system)))
        return states;
    TRY(system.each(R"(SELECT tenant_id, policy_epoch, user_authz_epoch, byod_policy_mode, allow_personal_vault,
            last_seen_utc_unix, read_access_locked, control_plane_url, issuer_pubkey_hex, envelope_json
        FROM local_enterprise_state WHERE ?1 IS NULL OR tenant_id = ?1
        ORDER BY tenant_id IS (SELECT setting_value FROM daemon_kv_settings WHERE setting_key = 'enterprise_tenant_id')
            DESC, last_seen_utc_unix DESC, policy_epoch DESC)",
        [&](Row const& row) {
            LocalEnterpriseState& state = states.emplace_back();
            state.tenant_id = row.text(0);
            state.policy_epoch = epoch(row.integer(1));
            state.user_authz_epoch = epoch(row.integer(2));
            state.byod_policy_mode = parse_byod_policy_mode(row.text(3));
            state.personal_vault_allowed = row.get<bool>(4);
            state.last_seen_unix = row.integer(5);
            state.read_access_locked = row.get<bool>(6);
            state.control_plane_url = row.get<std::optional<std::string>>(7);
            state.issuer_public_key_hex = row.get<std::optional<std::string>>(8);
            state.envelope_json = row.get<std::optional<std::string>>(9);
        },
        tenant));
    return states;
}

static Result<LocalEnterpriseState> load_state(Connection& system, std::optional<std::string> const& tenant)
{
    std::vector<LocalEnterpriseState> states = TRY(list_states(system, tenant));
    std::ranges::stable_partition(states, [](LocalEnterpriseState const& state) { return !state.has_left(); });
    return states.empty() ? LocalEnterpriseState() : std::move(states.front());
}

Result<std::vector<LocalEnterpriseState>> list_enterprise_states(Connection& system)
{
    return list_states(system, std::nullopt);
}

Result<LocalEnterpriseState> load_enterprise_state(Connection& system)
{
    return load_state(system, std::nullopt);
}

// A column that holds anything but a list of texts counts as empty.
static std::vector<std::string> texts_in(std::string_view json)
{
    return records::deserialize<std::vector<std::string>>(json).value_or(std::vector<std::string>());
}

Result<std::vector<OrgPolicyManifest>> list_org_policy_manifests(Connection& system)
{
    std::vector<OrgPolicyManifest> manifests;
    TRY(system.each("SELECT manifest_id, tenant_id, organization_name, allowed_domains, enforce_hipaa, enforce_gdpr, "
                    "enforce_soc2, allow_cloud_sync, restricted_repo_patterns, restricted_path_prefixes, "
                    "public_key_hex, signature_hex, enrolled_at_ms FROM org_policy_manifests "
                    "ORDER BY enrolled_at_ms DESC",
        [&](Row const& row) {
            manifests.push_back(
                {row.get<std::string>(0), row.get<std::string>(1), row.get<std::string>(2), texts_in(row.text(3)),
                    row.get<bool>(4), row.get<bool>(5), row.get<bool>(6), row.get<bool>(7), texts_in(row.text(8)),
                    texts_in(row.text(9)), row.get<std::string>(10), row.get<std::string>(11), row.integer(12)});
        }));
    return manifests;
}

Result<bool> has_team_spaces(Connection& system)
{
    return system.one<bool>(
        "SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'local_team_spaces')");
}

static Result<std::vector<VaultId>> list_spaces(Connection& system, std::string_view tenant, bool of_others)
{
    std::vector<VaultId> spaces;
    if (TRY(has_team_spaces(system)))
        TRY(system.each(
            "SELECT space_id FROM local_team_spaces WHERE (tenant_id <> ?1) = ?2 ORDER BY created_at_ms",
            [&](Row const& row) { spaces.emplace_back("space:" + row.get<std::string>(0)); }, tenant, of_others));
    return spaces;
}

Result<std::vector<VaultId>> list_spaces_of_tenant(Connection& system, std::string_view tenant)
{
    return list_spaces(system, tenant, false);
}

Result<std::vector<VaultId>> list_vaults_of_others(Connection& system, std::string_view tenant)
{
    std::vector<VaultId> vaults = TRY(list_spaces(system, tenant, true));
    TRY(system.each(
        "SELECT tenant_id FROM local_enterprise_state WHERE tenant_id <> ?1",
        [&](Row const& row) { vaults.emplace_back("org:" + row.get<std::string>(0)); }, tenant));
    return vaults;
}

static Result<std::optional<std::string>> tenant_of_space(Connection& system, std::string_view space_id)
{
    if (!TRY(has_team_spaces(system)))
        return std::optional<std::string>();
    return system.first<std::string>("SELECT tenant_id FROM local_team_spaces WHERE space_id = ?1", space_id);
}

static Result<std::optional<std::string>> tenant_of(Connection& system, VaultId const& vault)
{
    if (vault.is_organisation())
        return std::optional<std::string>(text::trim(vault.body()));
    return tenant_of_space(system, vault.body());
}

Result<LocalEnterpriseState> load_enterprise_state_of(Connection& system, VaultId const& vault)
{
    return load_state(system, TRY(tenant_of(system, vault)));
}

Result<bool> vault_read_access_locked(Connection& system, VaultId const& vault)
{
    if (!vault.is_isolated())
        return false;
    if (auto const tenant = TRY(tenant_of(system, vault))) {
        return TRY(system.first<bool>("SELECT (read_access_locked != 0 OR pending_shred_command_id IS NOT NULL) "
                                      "FROM local_enterprise_state WHERE tenant_id = ?1",
                       *tenant))
            .value_or(false);
    }
    // A space of an unknown organisation is locked while any organisation is.
    return system.one<bool>("SELECT EXISTS(SELECT 1 FROM local_enterprise_state "
                            "WHERE read_access_locked != 0 OR pending_shred_command_id IS NOT NULL)");
}

Result<void> ensure_local_enterprise_state_table(Connection& system)
{
    TRY(system.execute(R"(
        CREATE TABLE IF NOT EXISTS local_enterprise_state (
            tenant_id TEXT PRIMARY KEY,
            policy_epoch INTEGER NOT NULL DEFAULT 0,
            user_authz_epoch INTEGER NOT NULL DEFAULT 0,
            byod_policy_mode TEXT NOT NULL DEFAULT 'attested_byod',
            allow_personal_vault INTEGER NOT NULL DEFAULT 1,
            last_seen_utc_unix INTEGER NOT NULL DEFAULT 0,
            last_monotonic_ns INTEGER NOT NULL DEFAULT 0,
            read_access_locked INTEGER NOT NULL DEFAULT 0,
            pending_shred_command_id TEXT,
            envelope_json TEXT,
            control_plane_url TEXT,
            issuer_pubkey_hex TEXT
        );
        CREATE TABLE IF NOT EXISTS local_team_spaces (
            space_id TEXT PRIMARY KEY,
            tenant_id TEXT NOT NULL,
            slug TEXT NOT NULL,
            display_name TEXT NOT NULL,
            space_role TEXT NOT NULL DEFAULT 'member',
            compliance_mode TEXT NOT NULL DEFAULT 'Standard',
            key_epoch INTEGER NOT NULL DEFAULT 1,
            control_plane_url TEXT,
            last_synced_hlc TEXT,
            last_synced_at_ms INTEGER NOT NULL DEFAULT 0,
            created_at_ms INTEGER NOT NULL
        );
    )"));
    struct Column {
        char const* name;
        char const* declaration;
    };
    static constexpr Column LATER_COLUMNS[] = {
        {"byod_policy_mode", "TEXT NOT NULL DEFAULT 'attested_byod'"},
        {"allow_personal_vault", "INTEGER NOT NULL DEFAULT 1"},
        {"envelope_json", "TEXT"},
        {"control_plane_url", "TEXT"},
        {"issuer_pubkey_hex", "TEXT"},
        {"sealed_lease_json", "TEXT"},
        {"pending_shred_command_json", "TEXT"},
        {"security_admin_pubkeys_json", "TEXT"},
        {"registered_device_uuid", "TEXT"},
    };
    for (Column const& column : LATER_COLUMNS)
        TRY(add_column_if_missing(system, "local_enterprise_state", column.name, column.declaration));
    return {};
}

} // namespace vembra::storage
