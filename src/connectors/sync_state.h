#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class Connection;
class Storage;
} // namespace vembra::storage

namespace vembra::connectors {

// How far a service was read into a vault. `name` is the kind's name, or that and a part of the service: "slack/C012".
struct ConnectorSyncState {
    std::optional<std::string> cursor; // the newest change that came in; each service has its own form
    int64_t last_synced_ms = 0;
    int64_t item_count = 0; // that the last time brought
};
Result<std::optional<ConnectorSyncState>> load_sync_state(storage::Storage&, VaultId const&, std::string_view name);
// Without a cursor the stored one stays.
Result<void> save_sync_state(storage::Storage&, VaultId const&, std::string_view name, ConnectorSyncState const&);
// The parts that a service was read in: "C012" for "slack/C012".
Result<std::vector<std::string>> list_parts(storage::Storage&, VaultId const&, std::string_view kind);
Result<void> erase_sync_state(storage::Connection&, VaultId const&, std::string_view kind); // with all its parts

} // namespace vembra::connectors
