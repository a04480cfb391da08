#include "storage/program/lease_state.h"

#include "storage/databases/connection.h"
#include "storage/program/settings.h"

#include <algorithm>

namespace vembra::storage {

static std::string boot_counter_setting(std::string_view tenant)
{
    return "enterprise_mono_nv:" + std::string(tenant);
}

static std::string space_keys_setting(std::string_view tenant)
{
    return "enterprise_space_keys:" + std::string(tenant);
}

static int64_t column_of(uint64_t monotonic_ns)
{
    return int64_t(std::min(monotonic_ns, uint64_t(INT64_MAX)));
}

Result<std::optional<LeaseState>> read_lease_state(Connection& system, std::string_view tenant)
{
    std::optional<LeaseState> state;
    TRY(system.each(
        "SELECT last_seen_utc_unix, last_monotonic_ns, read_access_locked, pending_shred_command_id, "
        "sealed_lease_json FROM local_enterprise_state WHERE tenant_id = ?1",
        [&](Row const& row) {
            state = LeaseState {.last_seen_unix = row.integer(0),
                .last_monotonic_ns = row.integer(1),
                .read_access_locked = row.get<bool>(2),
                .pending_shred_command_id = row.get<std::optional<std::string>>(3),
                .sealed_lease_json = row.get<std::optional<std::string>>(4)};
        },
        tenant));
    if (state) {
        state->boot_counter = TRY(get_setting(system, boot_counter_setting(tenant)));
        state->space_keys = TRY(get_setting(system, space_keys_setting(tenant)));
    }
    return state;
}

Result<void> open_tenant(Connection& system, std::string_view tenant, int64_t seen_unix, uint64_t monotonic_ns)
{
    TRY(system.run("UPDATE local_enterprise_state SET last_seen_utc_unix = ?2, last_monotonic_ns = ?3, "
                   "read_access_locked = 0 WHERE tenant_id = ?1",
        tenant, seen_unix, column_of(monotonic_ns)));
    return {};
}

Result<void> store_lease(Connection& system, std::string_view tenant, std::string_view sealed_lease_json,
    std::string_view boot_counter, int64_t seen_unix, uint64_t monotonic_ns)
{
    TRY(open_tenant(system, tenant, seen_unix, monotonic_ns));
    TRY(system.run(
        "UPDATE local_enterprise_state SET sealed_lease_json = ?2 WHERE tenant_id = ?1", tenant, sealed_lease_json));
    return set_setting(system, boot_counter_setting(tenant), boot_counter);
}

Result<void> store_space_keys(Connection& system, std::string_view tenant, std::string_view sealed)
{
    return set_setting(system, space_keys_setting(tenant), sealed);
}

Result<void> note_lease_check(Connection& system, std::string_view tenant, LeaseState const& checked,
    std::optional<std::string> const& boot_counter, int64_t now_unix, uint64_t monotonic_ns)
{
    int64_t const noted =
        TRY(system.run("UPDATE local_enterprise_state SET last_seen_utc_unix = MAX(last_seen_utc_unix, ?3), "
                       "last_monotonic_ns = ?4 WHERE tenant_id = ?1 AND sealed_lease_json IS ?2",
            tenant, checked.sealed_lease_json, now_unix, column_of(monotonic_ns)));
    return noted > 0 && boot_counter ? set_setting(system, boot_counter_setting(tenant), *boot_counter)
                                     : Result<void>();
}

Result<void> erase_leases(Connection& system, std::string_view tenant)
{
    TRY(system.run("UPDATE local_enterprise_state SET sealed_lease_json = NULL WHERE tenant_id = ?1", tenant));
    TRY(system.run("DELETE FROM daemon_kv_settings WHERE setting_key IN (?1, ?2)", boot_counter_setting(tenant),
        space_keys_setting(tenant)));
    return {};
}

Result<void> close_lease(Connection& system, std::string_view tenant, LeaseState const& checked)
{
    TRY(system.run("UPDATE local_enterprise_state SET read_access_locked = 1 "
                   "WHERE tenant_id = ?1 AND sealed_lease_json IS ?2",
        tenant, checked.sealed_lease_json));
    return {};
}

} // namespace vembra::storage
