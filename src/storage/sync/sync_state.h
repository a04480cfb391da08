#pragma once

#include "records/sync.h"
#include "records/vault_id.h"
#include "storage/databases/record_rows.h"

#include <span>

namespace vembra::storage {
class Storage;
} // namespace vembra::storage

namespace vembra::storage::sync {

// The greatest clock stamp in a vault's database; nothing when no row has one.
Result<std::optional<std::string>> max_local_hlc(Connection&);

// How far a vault's changes of one kind have been sent.
Result<std::optional<ChangeCursor>> load_outbound_cursor(Connection&, VaultId const&, std::string_view entity_kind);
Result<void> upsert_outbound_cursor(
    Connection&, VaultId const&, std::string_view entity_kind, ChangeCursor const&, int64_t now_ms);

// Those whose files have left the store, by the others' names; whether one has left since the last time. The time of an
// absent one is kept as a negative number.
Result<bool> note_absent_peers(Connection&, VaultId const&, std::span<std::string const> present);

// How far the changes of another device have been taken over. Without a cursor the vault knows nothing of it.
Result<void> upsert_peer_cursor(
    Connection&, std::string_view peer_device_id, VaultId const&, std::string_view stamp, int64_t now_ms);
Result<std::optional<std::string>> read_peer_cursor(Connection&, std::string_view peer_device_id, VaultId const&);

// Earlier versions can't follow deletions that keep no names, and take over what was deleted so. Whoever goes back to
// one for a while is known by others' files that it has read meanwhile.
Result<void> note_read_files(Connection&);
Result<bool> has_earlier_version_read_files(Connection&);

// Which of another device's files have been taken over. It lies in the vault's own database, where it can't say more
// than the vault holds.
std::string seen_files_setting(VaultId const&, std::string_view device_id);
// How many files this device had sent when the vault was last written for that, or READ_AGAIN: they hold later versions
// than the vault does.
std::string sent_batches_setting(VaultId const&);
inline constexpr std::string_view READ_AGAIN = "read again";
Result<void> read_all_files_again(Connection&); // the other devices' and this one's

// What a vault has still to tell: entries of the operation log that no other device has, and deletions, sent or not.
struct PendingChanges {
    uint64_t operations = 0;
    uint64_t tombstones = 0;
};
Result<PendingChanges> pending_sync_counts(Connection&, VaultId const&);

// A file of another device that can't be read is tried again later and later, and in the end once a day: it may be
// replaced under its name, or its key may come.
Result<void> record_segment_failure(Connection&, VaultId const&, std::string_view device_id, std::string_view file_name,
    int64_t now_ms, std::string_view error);
Result<bool> is_segment_quarantined(
    Connection&, VaultId const&, std::string_view device_id, std::string_view file_name, int64_t now_ms);
// One that could be read in the end isn't held back any more. Gives the number of removed notes.
Result<int64_t> clear_segment_quarantine(
    Connection&, VaultId const&, std::string_view device_id, std::string_view file_name);

// Entries of the operation log up to a stamp have left the device; how many that were.
Result<int64_t> mark_oplog_synced(Connection&, VaultId const&, std::string_view stamp);

// The first and the last clock stamp among many.
struct HlcRange {
    std::optional<std::string> first;
    std::optional<std::string> last;

    void widen(std::string_view stamp);
};

} // namespace vembra::storage::sync

namespace vembra::storage {

Result<void> write_sync_configuration_setting(Storage&, VaultId const&, records::SyncConfiguration const&);
Result<void> forget_sync_configuration(Storage&, VaultId const&);

} // namespace vembra::storage
