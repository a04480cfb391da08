#include "storage/sync/sync_state.h"

#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::storage::sync {

Result<std::optional<std::string>> max_local_hlc(Connection& db)
{
    struct {
        char const* table;
        char const* stamp = "hlc_timestamp";
    } constexpr TABLES[] = {
        {"sync_oplog"},
        {"activity_sessions"},
        {"focus_blocks"},
        {"chat_threads"},
        {"chat_messages"},
        {"document_artifacts"},
        {"document_chunks_v2"},
        {"work_actions"},
        {"kg_entities", "updated_at_hlc"},
        {"kg_relations"},
        {"decisions_and_notes", "updated_at_hlc"},
        {"semantic_facts"},
        {"procedural_memories"},
        {"meetings"},
        {"sync_tombstones"},
    };
    // What is shorter than a stamp is none. An index gives each table's greatest at once.
    static std::string const sql = [&] {
        std::vector<std::string> greatest;
        for (auto const& [table, stamp] : TABLES)
            greatest.push_back(fmt::format("SELECT MAX({0}) AS stamp FROM {1} WHERE length({0}) >= 25", stamp, table));
        return fmt::format("SELECT MAX(stamp) FROM ({})", text::join(greatest, " UNION ALL "));
    }();
    return db.one<std::optional<std::string>>(sql);
}

Result<std::optional<ChangeCursor>> load_outbound_cursor(
    Connection& db, VaultId const& vault, std::string_view entity_kind)
{
    std::optional<ChangeCursor> cursor;
    TRY(db.each(
        "SELECT last_exported_hlc, last_exported_row_id FROM sync_outbound_cursors "
        "WHERE vault_id = ?1 AND entity_kind = ?2",
        [&](Row const& row) {
            cursor = {row.get<std::string>(0), row.get<std::string>(1)};
        },
        vault.text(), entity_kind));
    return cursor;
}

Result<void> upsert_outbound_cursor(
    Connection& db, VaultId const& vault, std::string_view entity_kind, ChangeCursor const& cursor, int64_t now_ms)
{
    TRY(db.run("INSERT INTO sync_outbound_cursors (vault_id, entity_kind, last_exported_hlc, last_exported_row_id, "
               "updated_at_ms) VALUES (?1, ?2, ?3, ?4, ?5) ON CONFLICT(vault_id, entity_kind) DO UPDATE SET "
               "last_exported_hlc = excluded.last_exported_hlc, last_exported_row_id = excluded.last_exported_row_id, "
               "updated_at_ms = excluded.updated_at_ms",
        vault.text(), entity_kind, cursor.stamp, cursor.id, now_ms));
    return {};
}

Result<void> upsert_peer_cursor(
    Connection& db, std::string_view peer_device_id, VaultId const& vault, std::string_view stamp, int64_t now_ms)
{
    TRY(db.run("INSERT INTO sync_cursors (peer_device_id, vault_id, last_hlc_timestamp, updated_at_ms) "
               "VALUES (?1, ?2, ?3, ?4) ON CONFLICT(peer_device_id, vault_id) DO UPDATE SET "
               "last_hlc_timestamp = excluded.last_hlc_timestamp, updated_at_ms = excluded.updated_at_ms",
        peer_device_id, vault.text(), stamp, now_ms));
    return note_read_files(db);
}

static constexpr std::string_view READ_FILES = "files_read_by_this_version";
static constexpr std::string_view FILES_READ = "SELECT printf('%.0f', total(abs(updated_at_ms))) FROM sync_cursors";

Result<void> note_read_files(Connection& db)
{
    return set_setting(db, READ_FILES, TRY(db.one<std::string>(FILES_READ)));
}

Result<bool> has_earlier_version_read_files(Connection& db)
{
    return TRY(get_setting(db, READ_FILES)) != TRY(db.one<std::string>(FILES_READ));
}

Result<bool> note_absent_peers(Connection& db, VaultId const& vault, std::span<std::string const> present)
{
    std::vector<std::string> changed;
    bool has_left = false;
    TRY(db.each(
        "SELECT peer_device_id, updated_at_ms FROM sync_cursors WHERE vault_id = ?1",
        [&](Row const& row) {
            bool const is_present = is_one_of(row.get<std::string>(0), present);
            if (is_present == (row.integer(1) >= 0))
                return;
            changed.push_back(row.get<std::string>(0));
            has_left |= !is_present;
        },
        vault.text()));
    for (std::string const& device : changed)
        TRY(db.run("UPDATE sync_cursors SET updated_at_ms = -updated_at_ms WHERE peer_device_id = ?1 AND vault_id = ?2",
            device, vault.text()));
    return has_left;
}

Result<std::optional<std::string>> read_peer_cursor(
    Connection& db, std::string_view peer_device_id, VaultId const& vault)
{
    return db.first<std::string>(
        "SELECT last_hlc_timestamp FROM sync_cursors WHERE peer_device_id = ?1 AND vault_id = ?2", peer_device_id,
        vault.text());
}

static constexpr std::string_view SEEN_FILES = "sync_peer_seen_";
static constexpr std::string_view SENT_BATCHES = "sync_batches_";

std::string seen_files_setting(VaultId const& vault, std::string_view device_id)
{
    return fmt::format("{}{}_{}", SEEN_FILES, vault.text(), device_id);
}

std::string sent_batches_setting(VaultId const& vault)
{
    return std::string(SENT_BATCHES) + vault.text();
}

Result<void> read_all_files_again(Connection& db)
{
    TRY(db.run("UPDATE daemon_kv_settings SET setting_value = ?2 WHERE setting_key GLOB ?1",
        std::string(SENT_BATCHES) + "*", READ_AGAIN));
    TRY(db.run(
        "UPDATE daemon_kv_settings SET setting_value = '[]' WHERE setting_key GLOB ?1", std::string(SEEN_FILES) + "*"));
    return {};
}

Result<PendingChanges> pending_sync_counts(Connection& db, VaultId const& vault)
{
    return PendingChanges {
        TRY(db.one<uint64_t>("SELECT COUNT(*) FROM sync_oplog WHERE vault_id = ?1 AND synced = 0", vault.text())),
        TRY(db.one<uint64_t>("SELECT COUNT(*) FROM sync_tombstones WHERE vault_id = ?1", vault.text()))};
}

Result<void> record_segment_failure(Connection& db, VaultId const& vault, std::string_view device_id,
    std::string_view file_name, int64_t now_ms, std::string_view error)
{
    constexpr int64_t FIRST_DELAY_MS = 30 * SECOND_MS;
    constexpr int64_t MOST_DOUBLINGS = 12; // more than a day
    constexpr size_t MOST_CHARACTERS = 512;
    int64_t const failures = 1
        + TRY(db.first<int64_t>("SELECT failure_count FROM sync_segment_quarantine "
                                "WHERE vault_id = ?1 AND device_id = ?2 AND file_name = ?3",
                  vault.text(), device_id, file_name))
              .value_or(0);
    int64_t const delay_ms = std::min(DAY_MS, FIRST_DELAY_MS << std::min(failures - 1, MOST_DOUBLINGS));
    TRY(db.run("INSERT INTO sync_segment_quarantine (vault_id, device_id, file_name, failure_count, last_error, "
               "next_retry_after_ms, first_failed_at_ms, last_failed_at_ms) "
               "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7) ON CONFLICT(vault_id, device_id, file_name) DO UPDATE SET "
               "failure_count = excluded.failure_count, last_error = excluded.last_error, "
               "next_retry_after_ms = excluded.next_retry_after_ms, last_failed_at_ms = excluded.last_failed_at_ms",
        vault.text(), device_id, file_name, failures, text::first_chars(error, MOST_CHARACTERS), now_ms + delay_ms,
        now_ms));
    return {};
}

Result<bool> is_segment_quarantined(
    Connection& db, VaultId const& vault, std::string_view device_id, std::string_view file_name, int64_t now_ms)
{
    // Earlier versions gave files up for good. The clock may have been ahead then.
    return db.one<bool>("SELECT EXISTS (SELECT 1 FROM sync_segment_quarantine WHERE vault_id = ?1 AND device_id = ?2 "
                        "AND file_name = ?3 AND MIN(next_retry_after_ms, last_failed_at_ms + ?5) > ?4 "
                        "AND last_failed_at_ms <= ?4 + ?5)",
        vault.text(), device_id, file_name, now_ms, DAY_MS);
}

Result<int64_t> clear_segment_quarantine(
    Connection& db, VaultId const& vault, std::string_view device_id, std::string_view file_name)
{
    return db.run("DELETE FROM sync_segment_quarantine WHERE vault_id = ?1 AND device_id = ?2 AND file_name = ?3",
        vault.text(), device_id, file_name);
}

Result<int64_t> mark_oplog_synced(Connection& db, VaultId const& vault, std::string_view stamp)
{
    return db.run("UPDATE sync_oplog SET synced = 1 WHERE vault_id = ?1 AND hlc_timestamp <= ?2 AND synced = 0",
        vault.text(), stamp);
}

void HlcRange::widen(std::string_view stamp)
{
    if (stamp.empty())
        return;
    if (!first || stamp < *first)
        first = stamp;
    if (!last || stamp > *last)
        last = stamp;
}

} // namespace vembra::storage::sync

namespace vembra::storage {

Result<void> write_sync_configuration_setting(
    Storage& storage, VaultId const& vault, records::SyncConfiguration const& configuration)
{
    return set_setting(storage, "sync_config_" + vault.text(), records::serialize(configuration));
}

Result<void> forget_sync_configuration(Storage& storage, VaultId const& vault)
{
    return storage.write_system([&](Connection& system) -> Result<void> {
        TRY(system.run("DELETE FROM daemon_kv_settings WHERE setting_key = ?1", "sync_config_" + vault.text()));
        return {};
    });
}

} // namespace vembra::storage
