#pragma once

#include "connectors/kind.h"
#include "connectors/service.h"
#include "records/vault_id.h"
#include "storage/erasure/erasure.h"

namespace vembra::vector {
class Embedder;
}

// What services hold, as documents of a vault. Each has an identifier made of the service's own, so that it is stored
// once however often it comes.
namespace vembra::connectors {

// Stores an item, unless it is stored as it is, or the user has erased it or keeps it out. When the whole memory was
// erased, what hasn't changed since then stays away. Whether something changed.
Result<bool> ingest_synced_item(storage::Storage&, VaultId const&, ConnectorKind, SyncedItem const&,
    std::string_view erased_before = {}, vector::Embedder* = nullptr);
// Who erases a document by hand doesn't want it to come back by itself.
Result<bool> is_erased_by_user(storage::Connection&, std::string_view artifact_id);

// The items of a service whose own identifiers begin so, in no order.
struct StoredItem {
    std::string artifact_id;
    std::string external_id;
};
Result<std::vector<StoredItem>> list_synced_items(
    storage::Storage&, VaultId const&, ConnectorKind, std::string_view id_prefix = {});
// What a service no longer has, or isn't to have brought. It comes back once the service has it again; what the user
// erases doesn't.
Result<storage::Deletion> deletion_by_service(storage::Storage&, storage::Connection&, std::string reason);
Result<void> erase_synced_items(
    storage::Storage&, VaultId const&, std::vector<std::string> const& artifact_ids, std::string reason);

} // namespace vembra::connectors
