#include "storage/databases/upgrades/stamp_repair.h"

#include "base/text.h"
#include "protocol/hlc.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace vembra::storage::sync {

namespace {
struct StampedTable {
    char const* table;
    char const* stamp;
    char const* time; // when the row came to be, in milliseconds
    char const* device;
    bool blank_is_none = false; // a row without a stamp has a blank one
};

constexpr char NOW[] = "NULL";
constexpr char UNKNOWN[] = "NULL";
constexpr char LAST_OR_FIRST_SEEN[] = "CASE WHEN last_accessed_ms > 0 THEN last_accessed_ms ELSE first_seen_ms END";

// In the order in which rows of one moment get their counters.
constexpr StampedTable TABLES[] = {
    {"sync_oplog", "hlc_timestamp", "created_at_ms", "origin_device_id"},
    {"project_intelligence", "hlc_timestamp", "updated_at_ms", UNKNOWN},
    {"document_artifacts", "hlc_timestamp", LAST_OR_FIRST_SEEN, "origin_device_id"},
    {"document_chunks_v2", "hlc_timestamp", "created_at_ms", UNKNOWN},
    {"activity_sessions", "hlc_timestamp", "start_time", "origin_device_id", true},
    {"focus_blocks", "hlc_timestamp", "start_time", "origin_device_id", true},
    {"work_actions", "hlc_timestamp", "timestamp_ms", UNKNOWN},
    {"chat_threads", "hlc_timestamp", "updated_at_ms", UNKNOWN},
    {"chat_messages", "hlc_timestamp", "created_at_ms", UNKNOWN},
    {"kg_relations", "hlc_timestamp", "valid_from", UNKNOWN},
    {"sync_tombstones", "hlc_timestamp", "purged_at_ms", "origin_device_id"},
    {"sync_cursors", "last_hlc_timestamp", NOW, "peer_device_id"},
};

struct LegacyRow {
    int64_t number;
    std::string stamp;
    uint64_t time_ms;
    std::string device;
};

Result<std::vector<LegacyRow>> find_legacy_rows(
    Connection& db, StampedTable const& table, int64_t now_ms, bool every_row)
{
    // Stamps of this millennium begin with 0, so that an index leads to all others but the fragments of such a stamp.
    char const* const where = every_row ? "TRUE" : "({0} < '0' OR {0} >= '1')";
    std::string const sql =
        fmt::format(fmt::runtime("SELECT rowid, {0}, "
                                 "CASE WHEN TRIM({0}) LIKE '____-__-__T%' "
                                 "THEN CAST(round(unixepoch(TRIM({0}), 'subsec') * 1000) AS INTEGER) END, "
                                 "{1}, {2} FROM {3} WHERE "
                        + std::string(where) + " AND ({0} LIKE '____-__-__T%' OR length({0}) < 18 OR TRIM({0}) = '')"),
            table.stamp, table.time, table.device, table.table);
    std::vector<LegacyRow> rows;
    TRY(db.each(sql, [&](Row const& row) {
        // Nor has what stands for a document that hasn't come yet. With one it would take that one's place everywhere.
        bool const may_be_blank = table.blank_is_none || row.get<std::string>(4) == "remote_sync";
        if (may_be_blank && text::trim(row.text(1)).empty())
            return;
        int64_t const time = !row.is_null(2) ? row.integer(2) : !row.is_null(3) ? row.integer(3) : now_ms;
        rows.push_back(
            {row.integer(0), row.get<std::string>(1), uint64_t(std::max<int64_t>(time, 0)), row.get<std::string>(4)});
    }));
    std::erase_if(rows, [](LegacyRow const& row) { return protocol::parse_hlc(row.stamp).has_value(); });
    return rows;
}
} // namespace

static std::string next_stamp(LegacyRow const& row, RepairCounters& counters)
{
    std::string node = text::trim(row.device).empty() ? "localmig" : protocol::normalize_device_id(row.device);
    uint16_t& next = counters[{row.time_ms, node}];
    std::string stamp = protocol::format_hlc(row.time_ms, next, node);
    next += next < UINT16_MAX;
    return stamp;
}

Result<uint64_t> repair_legacy_hlc_stamps(Connection& db, RepairCounters& counters, int64_t now_ms, bool every_row)
{
    uint64_t repaired = 0;
    for (StampedTable const& table : TABLES) {
        std::string const update = fmt::format("UPDATE {} SET {} = ?1 WHERE rowid = ?2", table.table, table.stamp);
        for (LegacyRow const& row : TRY(find_legacy_rows(db, table, now_ms, every_row))) {
            TRY(db.run(update, next_stamp(row, counters), row.number));
            ++repaired;
        }
    }
    return repaired;
}

static Result<bool> has_legacy_stamps(Connection& db)
{
    for (StampedTable const& table : TABLES) {
        if (!TRY(find_legacy_rows(db, table, 0, false)).empty())
            return true;
    }
    return false;
}

Result<void> repair_stamps_of_earlier_versions(Storage& storage)
{
    constexpr std::string_view DONE = "all_stamps_repaired";
    RepairCounters counters;
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        bool const is_known = TRY(storage.read(
            vault, [&](Connection& db) -> Result<bool> { return TRY(get_setting(db, DONE)).has_value(); }));
        if (is_known && !TRY(storage.read(vault, has_legacy_stamps)))
            continue;
        TRY(storage.write(vault, [&](Connection& db) -> Result<void> {
            TRY(repair_legacy_hlc_stamps(db, counters, now_ms(), !is_known));
            return set_setting(db, DONE, "true");
        }));
    }
    return {};
}

} // namespace vembra::storage::sync
