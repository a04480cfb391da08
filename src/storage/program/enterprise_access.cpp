#include "storage/program/enterprise_access.h"

#include "base/text.h"
#include "protocol/signed_policy.h"
#include "records/record.h"
#include "storage/databases/connection.h"
#include "storage/program/enterprise_state.h"

#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>

namespace vembra::storage {

static Result<bool> has_column(Connection& system, std::string_view table, std::string_view column)
{
    return system.one<bool>("SELECT EXISTS(SELECT 1 FROM pragma_table_info(?1) WHERE name = ?2)", table, column);
}

Result<std::optional<TenantAccess>> find_tenant_access(Connection& system, std::string_view tenant)
{
    std::optional<TenantAccess> access;
    if (!TRY(has_column(system, "local_enterprise_state", "registered_device_uuid")))
        return access;
    TRY(system.each(
        "SELECT read_access_locked, pending_shred_command_id, registered_device_uuid FROM local_enterprise_state "
        "WHERE tenant_id = ?1",
        [&](Row const& row) {
            access = TenantAccess {
                row.get<bool>(0), row.get<std::optional<std::string>>(1), row.get<std::optional<std::string>>(2)};
        },
        text::trim(tenant)));
    return access;
}

Result<std::vector<std::string>> list_pending_shreds(Connection& system)
{
    std::vector<std::string> orders;
    if (TRY(has_column(system, "local_enterprise_state", "pending_shred_command_json")))
        TRY(system.each("SELECT pending_shred_command_json FROM local_enterprise_state "
                        "WHERE pending_shred_command_id IS NOT NULL AND pending_shred_command_json IS NOT NULL",
            [&](Row const& row) { orders.emplace_back(row.text(0)); }));
    return orders;
}

Result<void> lock_tenant_read_access(Connection& system, std::string_view tenant)
{
    TRY(ensure_local_enterprise_state_table(system));
    TRY(system.run("INSERT INTO local_enterprise_state (tenant_id, read_access_locked) VALUES (?1, 1) "
                   "ON CONFLICT(tenant_id) DO UPDATE SET read_access_locked = 1",
        text::trim(tenant)));
    return {};
}

Result<void> quiesce_tenant_for_shred(Connection& system, std::string_view tenant, std::string_view command_id,
    std::string_view command_json, bool is_of_everything)
{
    TRY(ensure_local_enterprise_state_table(system));
    TRY(system.run("INSERT INTO local_enterprise_state (tenant_id, read_access_locked, pending_shred_command_id, "
                   "pending_shred_command_json) VALUES (?1, ?4, ?2, ?3) ON CONFLICT(tenant_id) DO UPDATE SET "
                   "read_access_locked = MAX(read_access_locked, excluded.read_access_locked), "
                   "pending_shred_command_id = excluded.pending_shred_command_id, "
                   "pending_shred_command_json = excluded.pending_shred_command_json",
        text::trim(tenant), command_id, command_json, is_of_everything));
    return {};
}

Result<void> clear_pending_shred(Connection& system, std::string_view tenant)
{
    TRY(ensure_local_enterprise_state_table(system));
    TRY(system.run("UPDATE local_enterprise_state SET pending_shred_command_id = NULL, "
                   "pending_shred_command_json = NULL WHERE tenant_id = ?1",
        text::trim(tenant)));
    return {};
}

Result<void> end_policy(Connection& system, std::string_view tenant)
{
    TRY(system.run("UPDATE local_enterprise_state SET envelope_json = NULL, allow_personal_vault = 1, "
                   "byod_policy_mode = 'attested_byod' WHERE tenant_id = ?1",
        text::trim(tenant)));
    TRY(system.run("DELETE FROM org_policy_manifests WHERE TRIM(tenant_id) = ?1", text::trim(tenant)));
    return {};
}

Result<void> record_user_authz_epoch(Connection& system, std::string_view tenant, uint64_t epoch)
{
    TRY(ensure_local_enterprise_state_table(system));
    TRY(system.run("INSERT INTO local_enterprise_state (tenant_id, user_authz_epoch) VALUES (?1, ?2) "
                   "ON CONFLICT(tenant_id) DO UPDATE SET "
                   "user_authz_epoch = MAX(user_authz_epoch, excluded.user_authz_epoch)",
        text::trim(tenant), int64_t(std::min(epoch, uint64_t(std::numeric_limits<int64_t>::max())))));
    return {};
}

Result<std::vector<std::string>> security_admin_keys(Connection& system, std::string_view tenant)
{
    std::vector<std::string> keys;
    if (!TRY(has_column(system, "local_enterprise_state", "security_admin_pubkeys_json")))
        return keys;
    TRY(system.each(
        "SELECT security_admin_pubkeys_json, envelope_json FROM local_enterprise_state WHERE tenant_id = ?1",
        [&](Row const& row) {
            if (auto listed = records::deserialize<std::vector<std::string>>(row.text(0)))
                keys = std::move(*listed);
            auto const envelope = records::deserialize<protocol::SignedPolicyEnvelope>(row.text(1));
            if (!envelope)
                return;
            auto const policy = nlohmann::json::parse(envelope->policy_json, nullptr, false);
            if (!policy.is_object() || !policy.contains("securityAdminPubkeysHex"))
                return;
            for (auto const& key : policy["securityAdminPubkeysHex"]) {
                if (key.is_string())
                    keys.push_back(key.get<std::string>());
            }
        },
        text::trim(tenant)));
    return keys;
}

template <typename... Args>
static Result<std::optional<RemoteShred>> first_shred(
    Connection& system, std::string const& conditions, Args const&... args)
{
    std::optional<RemoteShred> found;
    if (!TRY(has_column(system, "remote_shreds", "command_id")))
        return found;
    TRY(system.each(
        "SELECT tenant_id, command_id, issued_at_unix, scope_json, is_of_everything, found_files_json, receipt_json "
        "FROM remote_shreds WHERE "
            + conditions + " LIMIT 1",
        [&](Row const& row) -> Result<void> {
            found =
                RemoteShred {row.get<std::string>(0), row.get<std::string>(1), row.integer(2), row.get<std::string>(3),
                    row.get<bool>(4), TRY(records::deserialize<std::vector<std::string>>(row.text(5))),
                    row.get<std::optional<std::string>>(6)};
            return {};
        },
        args...));
    return found;
}

Result<std::optional<RemoteShred>> find_remote_shred(
    Connection& system, std::string_view tenant, std::string_view command_id)
{
    return first_shred(system, "tenant_id = ?1 AND command_id = ?2", text::trim(tenant), command_id);
}

Result<std::optional<RemoteShred>> last_remote_shred(Connection& system)
{
    return first_shred(system, "receipt_json IS NOT NULL ORDER BY rowid DESC");
}

Result<void> save_remote_shred(Connection& system, RemoteShred const& shred)
{
    TRY(system.execute("CREATE TABLE IF NOT EXISTS remote_shreds (tenant_id TEXT NOT NULL, command_id TEXT NOT NULL, "
                       "issued_at_unix INTEGER NOT NULL, scope_json TEXT NOT NULL, is_of_everything INTEGER NOT NULL, "
                       "found_files_json TEXT NOT NULL, receipt_json TEXT, PRIMARY KEY (tenant_id, command_id))"));
    TRY(system.run("INSERT OR REPLACE INTO remote_shreds (tenant_id, command_id, issued_at_unix, scope_json, "
                   "is_of_everything, found_files_json, receipt_json) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
        text::trim(shred.tenant_id), shred.command_id, shred.issued_at_unix, shred.scope_json, shred.is_of_everything,
        records::serialize(shred.found_files), shred.receipt_json));
    return {};
}

Result<std::optional<int64_t>> last_complete_shred(Connection& system, std::string_view tenant)
{
    if (!TRY(has_column(system, "remote_shreds", "command_id")))
        return std::optional<int64_t>();
    return system.first<int64_t>("SELECT issued_at_unix FROM remote_shreds WHERE tenant_id = ?1 AND is_of_everything "
                                 "AND receipt_json IS NOT NULL ORDER BY issued_at_unix DESC LIMIT 1",
        text::trim(tenant));
}

} // namespace vembra::storage
