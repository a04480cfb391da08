#pragma once

#include "connectors/kind.h"
#include "records/vault_id.h"
#include "storage/erasure/forgetting.h"

// What a vault has of a service, also when that is no longer connected.
namespace vembra::connectors {

struct KeptItems {
    uint64_t count = 0; // documents, or meetings of a calendar
    std::optional<int64_t> brought_ms; // when something new came last
};
Result<KeptItems> count_kept_items(storage::Storage&, VaultId const&, ConnectorKind);
Result<void> note_brought_items(storage::Storage&, VaultId const&, ConnectorKind, uint64_t count);

// Erases all of it, with the answers that quote it. With a preview it only tells what would go.
Result<void> forget_kept_items(
    storage::Storage&, VaultId const&, ConnectorKind, storage::ErasurePreview* preview = nullptr);

} // namespace vembra::connectors
