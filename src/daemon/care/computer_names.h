#pragma once

#include "sync/engine.h"

#include <optional>
#include <string>
#include <string_view>

// What their owner calls the computers that share a vault. Each leaves its name beside its files, sealed like them.
namespace vembra::daemon::sync {

// Once for each name, key and place; otherwise nothing is written.
Result<void> leave_own_name(storage::Storage&, VaultId const&, vembra::sync::SyncProvider&);

// Beside files that nobody shares any more.
Result<void> take_away_own_name(storage::Storage&, VaultId const&, vembra::sync::SyncProvider&);

// As it was read once; the store is asked only for a name that isn't known yet.
std::optional<std::string> known_computer_name(storage::Storage&, VaultId const&, std::string_view device_id);
std::optional<std::string> computer_name(
    storage::Storage&, VaultId const&, std::string_view device_id, vembra::sync::SyncProvider&);

} // namespace vembra::daemon::sync
