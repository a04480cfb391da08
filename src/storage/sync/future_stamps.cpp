#include "storage/sync/future_stamps.h"

#include "base/log.h"
#include "protocol/hlc.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/sync/sync_state.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::storage::sync {

namespace {
struct StampedTable {
    std::string name;
    std::string stamp;
};
} // namespace

// Whatever tables there are, and whatever version wrote them.
static Result<std::vector<StampedTable>> stamped_tables(Connection& db)
{
    std::vector<StampedTable> tables;
    TRY(db.each("SELECT t.name, c.name FROM pragma_table_list t JOIN pragma_table_info(t.name) c "
                "WHERE t.schema = 'main' AND t.type = 'table' AND c.name LIKE '%hlc%' "
                "AND t.name <> 'sync_outbound_cursors'",
        [&](Row const& row) {
            tables.push_back({row.get<std::string>(0), row.get<std::string>(1)});
        }));
    return tables;
}

// The first stamp that others refuse now.
static std::string first_refused(int64_t now_ms)
{
    constexpr int64_t OTHERS_ACCEPT_MS = 10 * MINUTE_MS;
    return protocol::format_hlc(uint64_t(now_ms + OTHERS_ACCEPT_MS + 1), 0, "");
}

// Hours ahead soon pass, and may come from a clock that shows the wrong zone until it has asked the network.
static Result<bool> has_future_stamps(Connection& db, int64_t now_ms, bool is_clock_right)
{
    auto const latest = protocol::parse_hlc(TRY(max_local_hlc(db)).value_or(""));
    if (!latest || int64_t(latest->physical_ms) <= now_ms + DAY_MS)
        return false;
    if (is_clock_right)
        return true;
    // It may as well be this clock that is wrong: one without a battery shows a time long ago.
    constexpr int64_t LONG_AGO_MS = 1'700'000'000'000;
    if (now_ms < LONG_AGO_MS)
        return false;
    bool const others_agree = TRY(db.one<bool>(
        "SELECT EXISTS(SELECT 1 FROM sync_cursors WHERE last_hlc_timestamp >= ?1)", first_refused(now_ms)));
    if (others_agree)
        log::warn("vembra_storage", "By what other computers wrote, this one's clock is days behind");
    return !others_agree;
}

static constexpr std::string_view GAP = "stamp_before_gap:";

Result<void> note_gap_between_stamps(Connection& db, std::string_view last, std::string_view next)
{
    auto const before = protocol::parse_hlc(last);
    if (!before || !protocol::is_far_future(next, int64_t(before->physical_ms) + DAY_MS))
        return {};
    TRY(set_setting(db, std::string(GAP) + std::string(last), ""));
    TRY(db.run("DELETE FROM daemon_kv_settings WHERE setting_key GLOB ?1 AND setting_key NOT IN (SELECT setting_key "
               "FROM daemon_kv_settings WHERE setting_key GLOB ?1 ORDER BY setting_key DESC LIMIT 10)",
        std::string(GAP) + "*"));
    return {};
}

// The greatest stamp that is or was here and that nobody refuses.
static Result<std::string> last_good_stamp(
    Connection& db, std::vector<StampedTable> const& tables, std::string const& refused)
{
    std::string last =
        TRY(db.one<std::string>("SELECT COALESCE(MAX(substr(setting_key, ?1)), '') FROM "
                                "daemon_kv_settings WHERE setting_key GLOB ?2 AND substr(setting_key, ?1) < ?3",
            int64_t(GAP.size() + 1), std::string(GAP) + "*", refused));
    for (StampedTable const& table : tables)
        last = std::max(last,
            TRY(db.one<std::string>(
                fmt::format("SELECT COALESCE(MAX({0}), '') FROM {1} WHERE {0} < ?1", table.stamp, table.name),
                refused)));
    return last;
}

// Each millisecond that is ahead gets its place behind the last good one.
static Result<void> place_future(Connection& db, std::vector<StampedTable> const& tables, std::string const& refused)
{
    TRY(db.execute("CREATE TEMP TABLE IF NOT EXISTS future (ms TEXT PRIMARY KEY, place INTEGER); "
                   "DELETE FROM temp.future"));
    for (StampedTable const& table : tables)
        TRY(db.run(fmt::format("INSERT OR IGNORE INTO temp.future (ms) SELECT substr({0}, 1, 12) FROM {1} "
                               "WHERE {0} >= ?1 AND substr({0}, 13, 1) = ':'",
                       table.stamp, table.name),
            refused));
    // Entities are compared by this time.
    TRY(db.run("INSERT OR IGNORE INTO temp.future (ms) "
               "SELECT printf('%012x', updated_at_ms) FROM kg_entities WHERE printf('%012x', updated_at_ms) >= ?1",
        refused));
    TRY(db.run("UPDATE temp.future SET place = n FROM "
               "(SELECT ms AS original, ROW_NUMBER() OVER (ORDER BY ms) AS n FROM temp.future) WHERE ms = original"));
    return {};
}

static Result<void> bring_back(Connection& db, int64_t now_ms)
{
    std::string const refused = first_refused(now_ms);
    std::vector<StampedTable> const tables = TRY(stamped_tables(db));
    std::string const last_good = TRY(last_good_stamp(db, tables, refused));
    auto const good = protocol::parse_hlc(last_good);
    int64_t const begin_ms = good ? int64_t(good->physical_ms) : now_ms;
    TRY(place_future(db, tables, refused));
    // What another computer wrote when both were ahead it brings back itself, and tells it again.
    std::string const others = "(SELECT substr(peer_device_id, 5, 8) FROM sync_cursors)";
    TRY(db.run(fmt::format("UPDATE kg_entities SET updated_at_ms = CASE WHEN substr(updated_at_hlc, 19) IN {} THEN 1 "
                           "ELSE (SELECT ?2 + place FROM temp.future WHERE ms = printf('%012x', updated_at_ms)) END "
                           "WHERE printf('%012x', updated_at_ms) >= ?1",
                   others),
        refused, begin_ms));
    for (StampedTable const& table : tables) {
        TRY(db.run(fmt::format("UPDATE {1} SET {0} = CASE WHEN substr({0}, 19) IN {2} THEN '000000000001' "
                               "ELSE (SELECT printf('%012x', ?2 + place) FROM temp.future "
                               "WHERE ms = substr({0}, 1, 12)) END || substr({0}, 13) "
                               "WHERE {0} >= ?1 AND substr({0}, 13, 1) = ':'",
                       table.stamp, table.name, others),
            refused, begin_ms));
    }
    TRY(read_all_files_again(db));
    TRY(db.run("UPDATE sync_outbound_cursors SET last_exported_hlc = ?2, last_exported_row_id = '' "
               "WHERE last_exported_hlc >= ?1",
        refused, last_good));
    TRY(db.execute("DROP TABLE temp.future"));
    TRY(db.stamp()); // the program's clock comes back, too
    return {};
}

Result<void> bring_back_future_stamps(Storage& storage, bool is_clock_right)
{
    int64_t const now_ms = storage.clock().now_ms();
    auto const is_due = [&](Connection& db) { return has_future_stamps(db, now_ms, is_clock_right); };
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (!TRY(storage.read(vault, is_due)))
            continue;
        TRY(storage.write(vault,
            [&](Connection& db) -> Result<void> { return TRY(is_due(db)) ? bring_back(db, now_ms) : Result<void>(); }));
        log::info("vembra_storage", "The clock was ahead. Vault '{}' goes on from the right time", vault.text());
    }
    return {};
}

} // namespace vembra::storage::sync
