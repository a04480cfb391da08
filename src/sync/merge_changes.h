#pragma once

#include "base/result.h"
#include "records/segment_payload.h"
#include "records/vault_id.h"

#include <cstdint>
#include <functional>

namespace vembra::storage {
class Connection;
class Storage;
namespace sync {
class NamesHere;
}
} // namespace vembra::storage

namespace vembra::sync {

// How many records of each kind were written.
struct MergedChanges {
    uint64_t sessions = 0;
    uint64_t focus_blocks = 0;
    uint64_t tombstones = 0;
    uint64_t documents = 0;
    uint64_t work_actions = 0;
    uint64_t chat_threads = 0;
    uint64_t chat_messages = 0;
    uint64_t kg_entities = 0;
    uint64_t kg_relations = 0;
    uint64_t passages = 0;
    uint64_t decisions = 0;
    // References to records that aren't here, and weren't deleted either. Once they have come, the same changes are
    // worth another merge.
    uint64_t waiting = 0;

    MergedChanges& operator+=(MergedChanges const&);
};

// Records may belong to one that isn't here. It comes from another computer some day, and they wait for it; a backup
// has no more than it holds, and they stand alone.
enum class Missing { Comes, IsLost };

// What another computer or a backup tells of a vault joins what is stored there, whatever vault the records themselves
// name. A record that was changed or deleted here later stays so. All of it is stored, with what `also` writes, or
// nothing. (Within another write it would take much longer: the engine then keeps all that could be undone at hand.)
// Whoever merges many keeps `names` for all of them.
Result<MergedChanges> merge_changes(storage::Storage&, VaultId const&, records::VbzPayload const&,
    Missing = Missing::IsLost, std::function<Result<void>(storage::Connection&)> const& also = {},
    storage::sync::NamesHere* names = nullptr);

} // namespace vembra::sync
