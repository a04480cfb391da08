#include "storage/sync/tombstones.h"

#include "base/log.h"
#include "protocol/hlc.h"
#include "storage/erasure/erasure.h"
#include "storage/erasure/forgotten_projects.h"
#include "storage/erasure/marks.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace vembra::storage::sync {

static constexpr std::string_view COLUMNS =
    "SELECT entity_id, entity_kind, vault_id, hlc_timestamp, origin_device_id, purged_at_ms FROM sync_tombstones ";

static SyncTombstoneRecord tombstone_from_row(Row const& row)
{
    auto const text = [&](int column) { return row.get<std::string>(column); };
    return {.tombstone_id = text(0) + ":" + text(1),
        .vault_id = text(2),
        .origin_device_id = text(4),
        .hlc_timestamp = text(3),
        .entity_type = text(1),
        .entity_id = text(0),
        .created_at_ms = row.integer(5)};
}

template <typename... Args>
static Result<void> load(
    Connection& db, std::vector<SyncTombstoneRecord>& tombstones, std::string const& conditions, Args const&... args)
{
    return db.each(
        std::string(COLUMNS) + conditions, [&](Row const& row) { tombstones.push_back(tombstone_from_row(row)); },
        args...);
}

Result<std::vector<SyncTombstoneRecord>> load_tombstones_after(
    Connection& db, VaultId const& vault, std::optional<ChangeCursor> const& cursor, size_t limit)
{
    // An index has this order; many deletions may share a stamp.
    std::vector<SyncTombstoneRecord> found;
    if (!cursor)
        TRY(load(db, found, "WHERE vault_id = ?1 ORDER BY hlc_timestamp, entity_id || ':' || entity_kind LIMIT ?2",
            vault.text(), limit));
    else
        TRY(load(db, found,
            "WHERE vault_id = ?1 AND (hlc_timestamp, entity_id || ':' || entity_kind) > (?3, ?4) "
            "ORDER BY hlc_timestamp, entity_id || ':' || entity_kind LIMIT ?2",
            vault.text(), limit, cursor->stamp, cursor->id));
    return found;
}

Result<std::vector<SyncTombstoneRecord>> load_tombstones_by_entity_ids(
    Connection& db, VaultId const& vault, std::vector<std::string> const& entity_ids)
{
    constexpr size_t MOST_IN_ONE_STATEMENT = 250;
    std::vector<SyncTombstoneRecord> found;
    for (size_t at = 0; at < entity_ids.size(); at += MOST_IN_ONE_STATEMENT) {
        auto const begin = entity_ids.begin() + ptrdiff_t(at);
        std::vector<std::string> batch(
            begin, begin + ptrdiff_t(std::min(MOST_IN_ONE_STATEMENT, entity_ids.size() - at)));
        std::map<std::string, std::string> asked; // by their marks
        for (std::string const& id : batch)
            asked.emplace(mark_of(id), id);
        for (auto const& [mark, id] : asked)
            batch.push_back(mark);
        size_t const known = found.size();
        TRY(load(db, found, "WHERE +vault_id = ?1 AND entity_id IN (" + placeholders(2, batch.size()) + ")",
            vault.text(), batch));
        for (size_t i = known; i < found.size(); ++i) {
            if (auto const of = asked.find(found[i].entity_id); of != asked.end())
                found[i].entity_id = of->second;
        }
    }
    return found;
}

void NamesHere::add(RecordKind kind, std::string_view id)
{
    if (!m_ids) // it is found with the others
        return;
    if (std::string mark = id_in_tombstone(name_of(kind), id); mark != id)
        m_ids->emplace(std::move(mark), id);
}

Result<void> NamesHere::put_into(Connection& db, std::vector<SyncTombstoneRecord>& tombstones)
{
    auto const has_no_name = [](SyncTombstoneRecord const& tombstone) { return is_mark(tombstone.entity_id); };
    if (std::ranges::none_of(tombstones, has_no_name))
        return {};
    if (!m_ids) {
        std::unordered_map<std::string, std::string> ids;
        TRY(db.each("SELECT entity_id FROM kg_entities UNION ALL SELECT relation_id FROM kg_relations "
                    "UNION ALL SELECT artifact_id FROM document_artifacts WHERE artifact_id GLOB 'project#*' "
                    "UNION ALL SELECT chunk_id FROM document_chunks_v2 WHERE chunk_id GLOB 'project#*'",
            [&](Row const& row) { ids.emplace(mark_of(row.text(0)), row.text(0)); }));
        m_ids = std::move(ids);
    }
    for (SyncTombstoneRecord& tombstone : tombstones) {
        if (auto const found = m_ids->find(tombstone.entity_id); found != m_ids->end())
            tombstone.entity_id = found->second;
    }
    return {};
}

bool take_names_out(std::vector<SyncTombstoneRecord>& tombstones)
{
    bool has_name = false;
    for (SyncTombstoneRecord& tombstone : tombstones) {
        std::string id = id_in_tombstone(tombstone.entity_type, tombstone.entity_id);
        has_name |= id != tombstone.entity_id;
        tombstone.tombstone_id = id + ":" + tombstone.entity_type;
        tombstone.entity_id = std::move(id);
    }
    return has_name;
}

namespace {
struct Part {
    RecordKind of;
    std::string_view table;
    std::string_view owner;
};
// What goes with a record that is deleted.
constexpr Part PARTS[] = {
    {RecordKind::Document, "document_chunks_v2", "artifact_id"},
    {RecordKind::Document, "kg_relations", "origin_artifact_id"},
    {RecordKind::Session, "work_actions", "session_id"},
    {RecordKind::ChatThread, "chat_messages", "thread_id"},
};
} // namespace

Result<std::string> right_behind(Connection& db, std::string_view stamp)
{
    auto const at = protocol::parse_hlc(stamp).value_or(protocol::HlcTimestamp());
    auto const own = protocol::parse_hlc(TRY(db.stamp())).value_or(protocol::HlcTimestamp());
    return at.counter == UINT16_MAX ? protocol::format_hlc(at.physical_ms + 1, 0, own.node)
                                    : protocol::format_hlc(at.physical_ms, at.counter + 1, own.node);
}

Result<void> tell_again(Connection& db, VaultId const& vault, std::string_view table, std::string_view stamp)
{
    TRY(db.run("UPDATE sync_outbound_cursors SET last_exported_hlc = ?3, last_exported_row_id = '' "
               "WHERE vault_id = ?1 AND entity_kind = ?2 AND last_exported_hlc >= ?3",
        vault.text(), table, stamp));
    return {};
}

// Who goes on with a conversation that was deleted elsewhere keeps it.
static Result<void> keep_continued_thread(Connection& db, VaultId const& vault, SyncTombstoneRecord const& deletion)
{
    auto const last = TRY(db.one<std::optional<std::string>>(
        "SELECT MAX(m.hlc_timestamp) FROM chat_threads t JOIN chat_messages m ON m.thread_id = t.id "
        "WHERE t.id = ?1 AND t.hlc_timestamp <= ?2 AND m.hlc_timestamp > ?2",
        deletion.entity_id, deletion.hlc_timestamp));
    if (!last)
        return {};
    std::string const stamp = TRY(right_behind(db, *last));
    TRY(db.run("UPDATE chat_threads SET hlc_timestamp = ?2 WHERE id = ?1", deletion.entity_id, stamp));
    return tell_again(db, vault, "chat_threads", stamp);
}

// A record that is newer than its deletion stays, and so do its older parts. The other devices have deleted those, and
// get them again.
static Result<void> keep_whole(Connection& db, VaultId const& vault, RecordKind kind,
    SyncTombstoneRecord const& deletion, std::string_view record_stamp)
{
    for (Part const& part : PARTS) {
        if (part.of != kind)
            continue;
        std::string const stamp = TRY(right_behind(db, record_stamp));
        if (TRY(db.run(fmt::format("UPDATE {} SET hlc_timestamp = ?3 WHERE {} = ?1 AND hlc_timestamp <= ?2", part.table,
                           part.owner),
                deletion.entity_id, deletion.hlc_timestamp, stamp)))
            TRY(tell_again(db, vault, part.table, stamp));
    }
    return {};
}

namespace {
struct Link {
    RecordKind to;
    std::string_view table;
    std::string_view column;
};
// What refers to a record and may stay without it.
constexpr Link LINKS[] = {
    {RecordKind::Document, "work_actions", "artifact_id"},
    {RecordKind::Document, "kg_relations", "origin_artifact_id"},
    {RecordKind::Session, "work_actions", "session_id"},
    {RecordKind::Session, "kg_relations", "origin_session_id"},
};
} // namespace

// What refers to a record since its deletion elsewhere doesn't go with it. It stands alone from now on, everywhere.
static Result<void> detach_newer(
    Connection& db, VaultId const& vault, RecordKind kind, SyncTombstoneRecord const& deletion)
{
    for (Link const& link : LINKS) {
        if (link.to != kind)
            continue;
        std::vector<std::pair<int64_t, std::string>> newer;
        TRY(db.each(
            fmt::format(
                "SELECT rowid, hlc_timestamp FROM {} WHERE {} = ?1 AND hlc_timestamp > ?2", link.table, link.column),
            [&](Row const& row) { newer.emplace_back(row.integer(0), row.get<std::string>(1)); }, deletion.entity_id,
            deletion.hlc_timestamp));
        for (auto const& [number, last] : newer) {
            std::string const stamp = TRY(right_behind(db, last));
            TRY(db.run(
                fmt::format("UPDATE {} SET {} = NULL, hlc_timestamp = ?2 WHERE rowid = ?1", link.table, link.column),
                number, stamp));
            TRY(tell_again(db, vault, link.table, stamp));
        }
    }
    return {};
}

// Where the record went before it came back, what referred to it until then has lost it.
static Result<void> detach_older(Connection& db, RecordKind kind, SyncTombstoneRecord const& deletion)
{
    for (Link const& link : LINKS) {
        if (link.to == kind)
            TRY(db.run(fmt::format(
                           "UPDATE {0} SET {1} = NULL WHERE {1} = ?1 AND hlc_timestamp <= ?2", link.table, link.column),
                deletion.entity_id, deletion.hlc_timestamp));
    }
    return {};
}

// A document that was stored again elsewhere may come after its new passages. Until then something stands for it.
static Result<bool> is_replaced_by_placeholder(Connection& db, SyncTombstoneRecord const& deletion)
{
    if (!TRY(db.run("UPDATE document_artifacts SET hlc_timestamp = '', origin_device_id = 'remote_sync' "
                    "WHERE artifact_id = ?1 AND hlc_timestamp <= ?2 AND EXISTS (SELECT 1 FROM document_chunks_v2 c "
                    "WHERE c.artifact_id = ?1 AND c.hlc_timestamp > ?2)",
            deletion.entity_id, deletion.hlc_timestamp)))
        return false;
    TRY(Erasure(db, std::nullopt)
            .erase(RecordKind::Passage,
                "SELECT chunk_id FROM document_chunks_v2 WHERE artifact_id = ?1 AND hlc_timestamp <= ?2",
                deletion.entity_id, deletion.hlc_timestamp));
    TRY(db.run("DELETE FROM kg_relations WHERE origin_artifact_id = ?1 AND hlc_timestamp <= ?2", deletion.entity_id,
        deletion.hlc_timestamp));
    TRY(detach_older(db, RecordKind::Document, deletion));
    return true;
}

// Relations are taken over by their own stamps, so what a deletion leaves must not depend on when it comes: older
// relations go, whatever becomes of the entity, and a newer one keeps the entity, which other devices get again.
static Result<void> follow_for_entity(Connection& db, VaultId const& vault, SyncTombstoneRecord const& deletion)
{
    auto const stamp = protocol::parse_hlc(deletion.hlc_timestamp);
    auto const changed_ms =
        TRY(db.first<int64_t>("SELECT updated_at_ms FROM kg_entities WHERE entity_id = ?1", deletion.entity_id));
    if (!stamp || !changed_ms)
        return {};
    TRY(db.run("DELETE FROM kg_relations WHERE (source_id = ?1 OR target_id = ?1) AND hlc_timestamp <= ?2",
        deletion.entity_id, deletion.hlc_timestamp));
    auto const deleted_ms = int64_t(stamp->physical_ms);
    if (*changed_ms > deleted_ms) // entities are compared by their time
        return {};
    if (!TRY(db.one<bool>(
            "SELECT EXISTS(SELECT 1 FROM kg_relations WHERE source_id = ?1 OR target_id = ?1)", deletion.entity_id))) {
        TRY(erase_record(db, vault, RecordKind::KgEntity, deletion.entity_id));
        return {};
    }
    TRY(db.run("UPDATE kg_entities SET updated_at_ms = ?2, updated_at_hlc = ?3 WHERE entity_id = ?1",
        deletion.entity_id, deleted_ms + 1, TRY(db.stamp())));
    return {};
}

static Result<void> follow(Connection& db, VaultId const& vault, RecordKind kind, SyncTombstoneRecord const& deletion)
{
    if (kind == RecordKind::ChatThread)
        TRY(keep_continued_thread(db, vault, deletion));
    if (kind == RecordKind::Document && TRY(is_replaced_by_placeholder(db, deletion)))
        return {};
    if (kind == RecordKind::KgEntity)
        return follow_for_entity(db, vault, deletion);
    if (auto const stamp = TRY(stamp_of(db, kind, deletion.entity_id)); stamp && *stamp > deletion.hlc_timestamp) {
        TRY(keep_whole(db, vault, kind, deletion, *stamp));
        return detach_older(db, kind, deletion);
    }
    TRY(detach_newer(db, vault, kind, deletion));
    TRY(erase_record(db, vault, kind, deletion.entity_id));
    return {};
}

Result<void> apply_tombstones(Connection& db, VaultId const& vault, std::span<SyncTombstoneRecord const> tombstones,
    int64_t now_ms, uint64_t& followed)
{
    for (SyncTombstoneRecord const& tombstone : tombstones) {
        Transaction transaction = TRY(db.transaction());
        TRY(write_tombstone(db, vault, tombstone.entity_type, tombstone.entity_id,
            {tombstone.hlc_timestamp, tombstone.origin_device_id, "remote_sync", now_ms}));
        std::optional<RecordKind> const kind = record_kind_named(tombstone.entity_type);
        if (!kind && tombstone.entity_type != FORGOTTEN_PROJECT)
            log::warn("vembra_core::storage::sync", "Unknown tombstone entity type entity_type={} entity_id={}",
                tombstone.entity_type, tombstone.entity_id);
        else if (kind && !protocol::is_far_future(tombstone.hlc_timestamp, now_ms))
            TRY(follow(db, vault, *kind, tombstone));
        TRY(transaction.commit());
        ++followed;
    }
    return {};
}

bool apply_inbound_tombstone(std::string_view record_id, std::optional<std::string_view> stamp,
    std::span<SyncTombstoneRecord const> tombstones, int64_t now_ms)
{
    return std::ranges::any_of(tombstones, [&](SyncTombstoneRecord const& tombstone) {
        if (tombstone.entity_id != record_id)
            return false;
        if (!protocol::is_far_future(tombstone.hlc_timestamp, now_ms))
            return !stamp || tombstone.hlc_timestamp >= *stamp;
        log::warn("vembra_core::sync::crdt",
            "Ignoring tombstone with excessive future HLC clock skew entity_id={} tombstone_hlc={}",
            tombstone.tombstone_id, tombstone.hlc_timestamp); // which has no name in it
        return false;
    });
}

} // namespace vembra::storage::sync
