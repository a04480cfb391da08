#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// What this device knows of the keys that an organisation lends it, and when it last looked at them. The texts are
// sealed by whoever checks the leases.
namespace vembra::storage {

class Connection;

struct LeaseState {
    int64_t last_seen_unix = 0; // the latest time that the organisation or a check has seen
    int64_t last_monotonic_ns = 0;
    bool read_access_locked = false;
    std::optional<std::string> pending_shred_command_id;
    std::optional<std::string> sealed_lease_json;
    std::optional<std::string> boot_counter;
    std::optional<std::string> space_keys;
};

// All of these take a connection of the system database and an organisation that has a row there.
Result<std::optional<LeaseState>> read_lease_state(Connection& system, std::string_view tenant);
// What was closed is open, and its time counts from now on.
Result<void> open_tenant(Connection& system, std::string_view tenant, int64_t seen_unix, uint64_t monotonic_ns);
// So it is with a new lease.
Result<void> store_lease(Connection& system, std::string_view tenant, std::string_view sealed_lease_json,
    std::string_view boot_counter, int64_t seen_unix, uint64_t monotonic_ns);
Result<void> store_space_keys(Connection& system, std::string_view tenant, std::string_view sealed);
// Another program may have stored a new lease since this one was read: then neither of these changes anything.
Result<void> note_lease_check(Connection& system, std::string_view tenant, LeaseState const& checked,
    std::optional<std::string> const& boot_counter, int64_t now_unix, uint64_t monotonic_ns);
// Nothing that was lent can be read again.
Result<void> erase_leases(Connection& system, std::string_view tenant);
Result<void> close_lease(Connection& system, std::string_view tenant, LeaseState const& checked);

} // namespace vembra::storage
