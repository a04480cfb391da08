#include "storage/erasure/erasure.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/activity.h"
#include "records/chat.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/record.h"
#include "storage/erasure/marks.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace vembra::storage {

// A later deletion replaces an earlier one of the same record.
static constexpr std::string_view ON_EARLIER_TOMBSTONE =
    " ON CONFLICT(entity_id, entity_kind) DO UPDATE SET vault_id = excluded.vault_id, "
    "hlc_timestamp = excluded.hlc_timestamp, origin_device_id = excluded.origin_device_id, reason = excluded.reason, "
    "purged_at_ms = excluded.purged_at_ms WHERE excluded.hlc_timestamp > sync_tombstones.hlc_timestamp";

// A relation goes with the document that told it last. Other computers may know it from an earlier one, and some never
// hear that it was told again. So each version that goes is covered by a tombstone of its own stamp; whatever is newer
// stays.
static std::string const COVER_EARLIER_RELATIONS =
    "INSERT INTO sync_tombstones (entity_id, entity_kind, vault_id, hlc_timestamp, origin_device_id, reason, "
    "purged_at_ms) SELECT id_in_tombstone('kgRelation', r.relation_id), 'kgRelation', r.vault_id, r.hlc_timestamp, "
    "'dev_' || substr(r.hlc_timestamp, 19), '', c.updated_at_ms FROM kg_relations r JOIN sync_outbound_cursors c "
    "ON c.vault_id = r.vault_id AND c.entity_kind = 'kg_relations' "
    "WHERE r.origin_artifact_id IN doomed"
    + std::string(ON_EARLIER_TOMBSTONE);

namespace {

struct Kind {
    std::string_view name; // in the tombstones that are written here
    std::vector<std::string_view> names; // in those of other devices, without capitals and underscores
    records::RecordTable const& record;
    std::string_view embeddings = {}; // of the doomed records, as a condition
    // What no foreign key takes along. It goes first, while the records still tell which rows it has.
    std::vector<std::string_view> companions = {};

    std::string const& table() const { return record.table; }
    std::string const& key() const { return record.fields[0].column; }
};

// In the order of RecordKind.
std::vector<Kind> const& kinds()
{
    static std::vector<Kind> const kinds {
        {"session", {"session", "sessions", "activitysession", "activitysessions"}, records::ActivitySession::record(),
            "target_kind = 'session' AND target_id IN doomed",
            {"DELETE FROM session_fts WHERE rowid IN (SELECT rowid FROM activity_sessions WHERE id IN doomed)"}},
        {"focusBlock", {"focusblock", "focusblocks"}, records::FocusBlock::record(),
            "target_kind = 'focusBlock' AND target_id IN doomed"},
        {"documentArtifact", {"documentartifact", "documentartifacts", "document", "documents"},
            records::DocumentArtifact::record(),
            "target_kind = 'documentChunk' AND target_id IN "
            "(SELECT chunk_id FROM document_chunks_v2 WHERE artifact_id IN doomed "
            "UNION SELECT chunk_id FROM document_chunks WHERE artifact_id IN doomed)",
            {"DELETE FROM document_chunks_fts_v2 WHERE rowid IN "
             "(SELECT rowid FROM document_chunks_v2 WHERE artifact_id IN doomed)",
                COVER_EARLIER_RELATIONS, "DELETE FROM kg_relations WHERE origin_artifact_id IN doomed"}},
        {"documentChunk", {"documentchunk", "documentchunks", "documentchunkv2", "documentchunksv2"},
            records::DocumentChunkV2::record(), "target_kind = 'documentChunk' AND target_id IN doomed",
            {"DELETE FROM document_chunks_fts_v2 WHERE rowid IN "
             "(SELECT rowid FROM document_chunks_v2 WHERE chunk_id IN doomed)",
                "DELETE FROM document_chunks WHERE chunk_id IN doomed",
                "UPDATE document_artifacts SET chunk_count = MAX("
                "(SELECT COUNT(*) FROM document_chunks_v2 c WHERE c.artifact_id = document_artifacts.artifact_id "
                "AND c.chunk_id NOT IN doomed), "
                "(SELECT COUNT(*) FROM document_chunks c WHERE c.artifact_id = document_artifacts.artifact_id)) "
                "WHERE artifact_id IN (SELECT artifact_id FROM document_chunks_v2 WHERE chunk_id IN doomed)"}},
        {"workAction", {"workaction", "workactions"}, records::WorkAction::record()},
        {"chatThread", {"chatthread", "chatthreads"}, records::ChatThread::record()},
        {"chatMessage", {"chatmessage", "chatmessages"}, records::ChatMessage::record()},
        {"kgEntity", {"kgentity", "kgentities"}, records::KgEntity::record()},
        {"kgRelation", {"kgrelation", "kgrelations"}, records::KgRelation::record()},
        {"decision", {"decision", "decisions", "decisionsandnotes"}, records::DecisionOrNote::record(),
            "target_kind = 'decision' AND target_id IN doomed",
            {"DELETE FROM kg_entities WHERE entity_id IN (SELECT 'decision:' || id FROM doomed)"}},
        {"semanticFact", {"semanticfact", "semanticfacts"}, records::SemanticFactRecord::record()},
        {"proceduralMemory", {"proceduralmemory", "proceduralmemories"}, records::ProceduralMemoryRecord::record()},
        {"meeting", {"meeting", "meetings"}, records::MeetingRecord::record(),
            "target_kind = 'meeting' AND target_id IN doomed",
            {"DELETE FROM meeting_utterances_fts WHERE meeting_id IN doomed",
                "DELETE FROM meeting_notes_fts WHERE meeting_id IN doomed",
                "DELETE FROM kg_entities WHERE entity_id IN (SELECT 'mtg:' || id FROM doomed)"}},
    };
    return kinds;
}

Kind const& kind_of(RecordKind kind)
{
    return kinds()[size_t(kind)];
}

} // namespace

std::string_view name_of(RecordKind kind)
{
    return kind_of(kind).name;
}

std::optional<RecordKind> record_kind_named(std::string_view name)
{
    std::string plain = text::ascii_lower(name);
    std::erase(plain, '_');
    auto const found = std::ranges::find_if(kinds(), [&](Kind const& kind) { return is_one_of(plain, kind.names); });
    return found == kinds().end() ? std::nullopt : std::optional(RecordKind(found - kinds().begin()));
}

Result<Deletion> deletion_now(Storage& storage, Connection& db, std::string reason)
{
    return Deletion {TRY(db.stamp()), storage.hlc().device_id(), std::move(reason), storage.clock().now_ms()};
}

Result<void> Erasure::empty_doomed()
{
    return m_db.execute("CREATE TEMP TABLE IF NOT EXISTS doomed (id TEXT PRIMARY KEY) WITHOUT ROWID; "
                        "DELETE FROM temp.doomed");
}

Result<int64_t> Erasure::choose(std::vector<std::string> const& identifiers)
{
    TRY(empty_doomed());
    for (std::string const& id : identifiers)
        TRY(m_db.run("INSERT OR IGNORE INTO temp.doomed VALUES (?1)", id));
    return int64_t(identifiers.size());
}

Result<Erased> Erasure::erase(RecordKind of)
{
    Kind const& kind = kind_of(of);
    if (m_deletion)
        TRY(m_db.run(fmt::format("INSERT INTO sync_tombstones (entity_id, entity_kind, vault_id, hlc_timestamp, "
                                 "origin_device_id, reason, purged_at_ms) "
                                 "SELECT id_in_tombstone(?1, {0}), ?1, vault_id, ?2, ?3, ?4, ?5 "
                                 "FROM {1} WHERE {0} IN doomed {2}",
                         kind.key(), kind.table(), ON_EARLIER_TOMBSTONE),
            kind.name, m_deletion->hlc_timestamp, m_deletion->device_id, m_deletion->reason, m_deletion->time_ms));
    Erased erased;
    if (!kind.embeddings.empty())
        erased.embeddings = TRY(m_db.run(fmt::format("DELETE FROM session_embeddings_int8 WHERE {}", kind.embeddings)));
    for (std::string_view companion : kind.companions)
        TRY(m_db.run(companion));
    erased.records = TRY(m_db.run(fmt::format("DELETE FROM {} WHERE {} IN doomed", kind.table(), kind.key())));
    // What was sent last may be gone now, and its name with it. What has the same stamp is sent once more.
    TRY(m_db.run("UPDATE sync_outbound_cursors SET last_exported_row_id = '' WHERE last_exported_row_id IN doomed "
                 "OR (entity_kind = 'kg_relations' AND last_exported_row_id <> '' "
                 "AND last_exported_row_id NOT IN (SELECT relation_id FROM kg_relations)) "
                 "OR (entity_kind = 'document_chunks_v2' AND last_exported_row_id <> '' "
                 "AND last_exported_row_id NOT IN (SELECT chunk_id FROM document_chunks_v2))"));
    return erased;
}

std::string selection_of_one(RecordKind kind)
{
    return fmt::format(
        "SELECT {0} FROM {1} WHERE {0} = ?1 AND +vault_id = ?2", kind_of(kind).key(), kind_of(kind).table());
}

Result<bool> erase_record(
    Connection& db, VaultId const& vault, RecordKind kind, std::string_view id, std::optional<Deletion> const& deletion)
{
    return TRY(Erasure(db, deletion).erase(kind, selection_of_one(kind), id, vault.text())).records > 0;
}

Result<std::optional<std::string>> stamp_of(Connection& db, RecordKind kind, std::string_view id)
{
    return db.first<std::string>(fmt::format("SELECT COALESCE({}, '') FROM {} WHERE {} = ?1",
                                     kind_of(kind).record.stamp->column, kind_of(kind).table(), kind_of(kind).key()),
        id);
}

Result<void> write_tombstone(
    Connection& db, VaultId const& vault, std::string_view kind, std::string_view id, Deletion const& deletion)
{
    static std::string const TOMBSTONE =
        "INSERT INTO sync_tombstones (entity_id, entity_kind, vault_id, hlc_timestamp, origin_device_id, reason, "
        "purged_at_ms) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)"
        + std::string(ON_EARLIER_TOMBSTONE);
    TRY(db.run(TOMBSTONE, id_in_tombstone(kind, id), kind, vault.text(), deletion.hlc_timestamp, deletion.device_id,
        deletion.reason, deletion.time_ms));
    return {};
}

} // namespace vembra::storage
