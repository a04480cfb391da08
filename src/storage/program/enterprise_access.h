#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Whether an organisation still lets this device read its vaults, and what it has ordered to be erased. All of these
// take a connection of the system database and trim the tenant's identifier.
namespace vembra::storage {

class Connection;

struct TenantAccess {
    bool read_access_locked = false; // until a new lease is stored
    std::optional<std::string> pending_shred_command_id; // an order that is accepted and not yet carried out
    std::optional<std::string> registered_device_uuid; // what the control plane calls this device

    bool is_open() const { return !read_access_locked && !pending_shred_command_id; }
};
Result<std::optional<TenantAccess>> find_tenant_access(Connection& system, std::string_view tenant);

Result<void> lock_tenant_read_access(Connection& system, std::string_view tenant);
// Nobody but the order's own work reaches the tenant's vaults from now on: until it is done, or until there is a new
// lease when nothing will be left.
Result<void> quiesce_tenant_for_shred(Connection& system, std::string_view tenant, std::string_view command_id,
    std::string_view command_json, bool is_of_everything);
Result<std::vector<std::string>> list_pending_shreds(Connection& system); // as they were given
Result<void> clear_pending_shred(Connection& system, std::string_view tenant);

// An organisation that has had everything erased here has no say any more: neither in what the user opens nor in where
// their work is stored. What it would need to take the device in again stays.
Result<void> end_policy(Connection& system, std::string_view tenant);

// It only ever rises. The lowest number of a policy that an organisation still accepts isn't kept beside it: nobody
// signs that, and a wrong one would keep out every policy after it. What was signed last is the lowest.
Result<void> record_user_authz_epoch(Connection& system, std::string_view tenant, uint64_t);

// Who may let an organisation erase what it hasn't saved: hexadecimal public keys, as they were told.
Result<std::vector<std::string>> security_admin_keys(Connection& system, std::string_view tenant);

// An order to erase that this device has begun to carry out. It is remembered for good: a repeated one must not erase
// what the device got after it joined again, and its sender gets the same receipt once more.
struct RemoteShred {
    std::string tenant_id;
    std::string command_id;
    int64_t issued_at_unix = 0;
    std::string scope_json;
    bool is_of_everything = false; // and not only of some spaces
    std::vector<std::string> found_files; // that there were when it began, also if it was cut short since
    std::optional<std::string> receipt_json; // once it is done
};
Result<std::optional<RemoteShred>> find_remote_shred(
    Connection& system, std::string_view tenant, std::string_view command_id);
Result<std::optional<RemoteShred>> last_remote_shred(Connection& system); // of those that are done, whoever gave it
Result<void> save_remote_shred(Connection& system, RemoteShred const&);
// When the latest one of everything that is done was given, by the organisation's own clock.
Result<std::optional<int64_t>> last_complete_shred(Connection& system, std::string_view tenant);

} // namespace vembra::storage
