#pragma once

#include "base/time.h"
#include "records/sync.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/erasure.h"

#include <span>
#include <unordered_map>

// Deletions that travel between devices and in archives.
namespace vembra::storage::sync {

using records::SyncTombstoneRecord;

// In the order of their stamps, strictly after the cursor, whose identifier is a tombstone's own.
Result<std::vector<SyncTombstoneRecord>> load_tombstones_after(
    Connection&, VaultId const&, std::optional<ChangeCursor> const&, size_t limit);
// With the identifiers that were asked for.
Result<std::vector<SyncTombstoneRecord>> load_tombstones_by_entity_ids(
    Connection&, VaultId const&, std::vector<std::string> const& entity_ids);

// Gives deletions that keep no names the identifiers of the records that they mean, if these are here. That takes a
// look at all of the graph; so whoever follows many deletions keeps this for a while, and adds what is new.
class NamesHere {
public:
    Result<void> put_into(Connection&, std::vector<SyncTombstoneRecord>&);
    void add(RecordKind, std::string_view id);

private:
    std::optional<std::unordered_map<std::string, std::string>> m_ids; // by their marks
};
// The other way round, before they leave. Whether there was a name.
bool take_names_out(std::vector<SyncTombstoneRecord>&);

// Remembers the deletions of other devices and follows them. Identifiers of documents come from their content, so a
// record that is newer than its deletion has been stored again, and stays. What was followed before one that fails
// counts.
Result<void> apply_tombstones(
    Connection&, VaultId const&, std::span<SyncTombstoneRecord const>, int64_t now_ms, uint64_t& followed);

// Others have to hear of a row again. It isn't new all the same: whoever has deleted it since then still means it. So
// its stamp comes right behind the one that it stands on.
Result<std::string> right_behind(Connection&, std::string_view stamp);
// All of a kind that has this stamp or a later one leaves once more.
Result<void> tell_again(Connection&, VaultId const&, std::string_view table, std::string_view stamp);

// Whether a record that comes from another device was deleted since. A record that belongs to another one (a passage to
// its document, a message to its thread) is deleted with that.
bool apply_inbound_tombstone(std::string_view record_id, std::optional<std::string_view> stamp,
    std::span<SyncTombstoneRecord const>, int64_t now_ms = vembra::now_ms());

} // namespace vembra::storage::sync
