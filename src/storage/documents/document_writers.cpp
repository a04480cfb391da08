#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/passages.h"
#include "storage/erasure/erasure.h"

#include <fmt/format.h>
#include <map>
#include <set>
#include <span>

namespace vembra::storage {

static Result<void> insert_document_artifact(Connection& db, DocumentArtifact const& artifact, VaultId const& vault)
{
    TRY(upsert(db, vault, artifact));
    // A document that says it has fewer passages than are stored doesn't know better.
    TRY(db.run("UPDATE document_artifacts SET chunk_count = MAX(chunk_count, "
               "(SELECT COUNT(*) FROM document_chunks_v2 WHERE artifact_id = ?1), "
               "(SELECT COUNT(*) FROM document_chunks WHERE artifact_id = ?1)) WHERE artifact_id = ?1",
        artifact.artifact_id));
    return {};
}

template <typename Chunk> static Result<void> count_chunks(Connection& db, std::span<Chunk const* const> chunks)
{
    std::set<std::string_view> artifacts;
    for (Chunk const* chunk : chunks)
        artifacts.insert(chunk->artifact_id);
    for (std::string_view artifact : artifacts) {
        TRY(db.run("UPDATE document_artifacts SET chunk_count = MAX("
                   "(SELECT COUNT(*) FROM document_chunks_v2 WHERE artifact_id = ?1), "
                   "(SELECT COUNT(*) FROM document_chunks WHERE artifact_id = ?1)) WHERE artifact_id = ?1",
            artifact));
    }
    return {};
}

static Result<void> insert_chunks(
    Connection& db, ColumnCipher const& cipher, std::span<DocumentChunkV2 const* const> chunks)
{
    // The index writes out what it holds with each statement, and merges that later. So all entries go in one.
    TRY(db.execute("CREATE TEMP TABLE IF NOT EXISTS passages_to_index (row INTEGER PRIMARY KEY, artifact_id TEXT, "
                   "section_heading TEXT, raw_text TEXT); DELETE FROM temp.passages_to_index"));
    for (DocumentChunkV2 const* chunk : chunks)
        TRY(db.run("REPLACE INTO temp.passages_to_index VALUES (?1, ?2, ?3, ?4)", TRY(upsert(db, cipher, *chunk)),
            chunk->artifact_id, chunk->section_heading, chunk->raw_text));
    TRY(db.run("REPLACE INTO document_chunks_fts_v2 (rowid, title, path, section_heading, raw_text) "
               "SELECT p.row, a.title, a.file_path_or_url, p.section_heading, p.raw_text FROM temp.passages_to_index p "
               "JOIN document_artifacts a ON a.artifact_id = p.artifact_id ORDER BY p.row"));
    TRY(db.run("DELETE FROM temp.passages_to_index"));
    return count_chunks(db, chunks);
}

static Result<void> insert_legacy_chunks(
    Connection& db, VaultId const& vault, std::span<LegacyDocumentChunk const* const> chunks)
{
    std::vector<RecordRow> rows;
    for (LegacyDocumentChunk const* chunk : chunks)
        rows.push_back(TRY(row_of(LegacyDocumentChunk::record(), vault, nullptr, chunk)));
    TRY(upsert_all(db, LegacyDocumentChunk::record(), rows));
    return count_chunks(db, chunks);
}

template <typename Chunk>
static std::vector<Chunk const*> chunks_without(std::set<std::string> const& left_out, std::vector<Chunk> const& chunks)
{
    std::vector<Chunk const*> result;
    for (Chunk const& chunk : chunks) {
        if (!left_out.contains(chunk.chunk_id))
            result.push_back(&chunk);
    }
    return result;
}

template <typename Chunk> static auto by_vault(std::vector<Chunk> const& chunks)
{
    std::map<VaultId, std::vector<Chunk const*>> result;
    for (Chunk const& chunk : chunks)
        result[VaultId(chunk.vault_id)].push_back(&chunk);
    return result;
}

Result<void> save_document_artifact(Storage& storage, DocumentArtifact const& artifact)
{
    VaultId const vault(artifact.vault_id);
    return storage.write(vault, [&](Connection& db) { return insert_document_artifact(db, artifact, vault); });
}

Result<void> save_document_chunks_v2(Storage& storage, std::vector<DocumentChunkV2> const& all)
{
    for (auto const& [vault, chunks] : by_vault(all)) {
        TRY(storage.write(
            vault, [&](Connection& db, ColumnCipher const& cipher) { return insert_chunks(db, cipher, chunks); }));
    }
    return {};
}

Result<void> write_document_chunks(
    Connection& db, ColumnCipher const& cipher, std::vector<DocumentChunkV2> const& chunks)
{
    return insert_chunks(db, cipher, chunks_without({}, chunks));
}

Result<void> save_legacy_document_chunks(Storage& storage, std::vector<LegacyDocumentChunk> const& all)
{
    for (auto const& [vault, chunks] : by_vault(all))
        TRY(storage.write(vault, [&](Connection& db) { return insert_legacy_chunks(db, vault, chunks); }));
    return {};
}

static Result<void> delete_embedding(Connection& db, std::string_view chunk_id)
{
    TRY(db.run("DELETE FROM session_embeddings_int8 WHERE target_id = ?1 AND target_kind = 'documentChunk'", chunk_id));
    return {};
}

static Deletion replacement(DocumentArtifact const& by)
{
    return {by.hlc_timestamp, by.origin_device_id, std::string(REPLACED), by.last_accessed_ms};
}

// Removes what the document's earlier text has left: passages that are no longer there, and vectors of text that has
// changed since. Gives the passages that are stored already as they are, and can be read.
static Result<std::set<std::string>> delete_stale_chunks(Connection& db, ColumnCipher const& cipher,
    DocumentArtifact const& artifact, std::vector<DocumentChunkV2> const& chunks)
{
    std::map<std::string_view, DocumentChunkV2 const*> wanted;
    for (DocumentChunkV2 const& chunk : chunks)
        wanted.emplace(chunk.chunk_id, &chunk);
    std::set<std::string> unchanged;
    std::vector<std::pair<std::string, VaultId>> stored; // a document may come from another vault of the same file
    TRY(db.each(
        "SELECT chunk_id, vault_id, contextual_text, section_heading, byte_start, raw_text FROM document_chunks_v2 "
        "WHERE artifact_id = ?1 UNION ALL SELECT chunk_id, vault_id, NULL, NULL, NULL, NULL FROM document_chunks WHERE "
        "artifact_id = ?1 "
        "AND chunk_id NOT IN (SELECT chunk_id FROM document_chunks_v2 WHERE artifact_id = ?1)",
        [&](Row const& row) {
            auto const found = wanted.find(row.text(0));
            DocumentChunkV2 const* const chunk = found == wanted.end() ? nullptr : found->second;
            if (chunk && chunk->vault_id == row.text(1) && chunk->contextual_text == row.text(2)
                && chunk->section_heading.value_or("") == row.text(3) && int64_t(chunk->byte_start) == row.integer(4)
                && cipher.open(row.text(0), row.text(5)))
                unchanged.emplace(row.text(0));
            else
                stored.emplace_back(row.text(0), row.text(1));
        },
        artifact.artifact_id));
    for (auto const& [id, vault] : stored) {
        auto const found = wanted.find(id);
        if (found == wanted.end()) {
            TRY(erase_record(db, vault, RecordKind::Passage, id, replacement(artifact)));
            TRY(db.run("DELETE FROM document_chunks WHERE chunk_id = ?1", id)); // of a file that has only this
        } else if (found->second->embedding_int8.empty()) {
            TRY(delete_embedding(db, id));
        }
    }
    return unchanged;
}

static Result<void> write_document(Connection& db, ColumnCipher const& cipher, DocumentArtifact const& artifact,
    std::vector<DocumentChunkV2> const& chunks, std::vector<LegacyDocumentChunk> const& legacy_chunks)
{
    std::set<std::string> const unchanged = TRY(delete_stale_chunks(db, cipher, artifact, chunks));
    TRY(insert_document_artifact(db, artifact, cipher.vault()));
    TRY(insert_legacy_chunks(db, cipher.vault(), chunks_without(unchanged, legacy_chunks)));
    return insert_chunks(db, cipher, chunks_without(unchanged, chunks));
}

// Adds the place that the document's row names. That is done before the row is written too, because earlier versions of
// the program have stored a document's place only there.
static Result<void> keep_place(Connection& db, std::string_view artifact_id)
{
    TRY(db.run("INSERT OR REPLACE INTO document_places (artifact_id, path, title, last_seen_ms) "
               "SELECT artifact_id, file_path_or_url, title, last_accessed_ms FROM document_artifacts "
               "WHERE artifact_id = ?1",
        artifact_id));
    return {};
}

// The document has left that place. It is shown in another one where it was seen, if there is any.
static Result<void> retreat_from(Connection& db, std::string_view path, std::string_view artifact_id)
{
    TRY(db.run("DELETE FROM document_places WHERE artifact_id = ?1 AND path = ?2", artifact_id, path));
    TRY(db.run("UPDATE document_artifacts SET (file_path_or_url, source_path, title, hlc_timestamp) = "
               "(SELECT path, path, title, ?2 FROM document_places p WHERE p.artifact_id = ?1 "
               "ORDER BY last_seen_ms DESC LIMIT 1) WHERE artifact_id = ?1 AND file_path_or_url = ?3 "
               "AND EXISTS (SELECT 1 FROM document_places p WHERE p.artifact_id = ?1)",
        artifact_id, TRY(db.stamp()), path));
    return {};
}

// Gives the place to this document alone, and those that had it.
static Result<std::vector<std::string>> take_place(
    Connection& db, VaultId const& vault, DocumentArtifact const& artifact)
{
    TRY(keep_place(db, artifact.artifact_id));
    std::vector<std::string> displaced;
    // Another computer's file of the same name is another file.
    TRY(db.each(
        "SELECT artifact_id FROM document_artifacts WHERE ((file_path_or_url = ?1 AND origin_device_id NOT IN "
        "(SELECT peer_device_id FROM sync_cursors WHERE vault_id = ?2)) "
        "OR artifact_id IN (SELECT artifact_id FROM document_places WHERE path = ?1)) "
        "AND +vault_id = ?2 AND artifact_id <> ?3 AND source_kind <> 'uiaViewport'",
        [&](Row const& row) { displaced.emplace_back(row.text(0)); }, artifact.file_path_or_url, vault.text(),
        artifact.artifact_id));
    for (std::string const& id : displaced)
        TRY(retreat_from(db, artifact.file_path_or_url, id));
    return displaced;
}

Result<void> save_document(Storage& storage, DocumentArtifact const& artifact,
    std::vector<DocumentChunkV2> const& chunks, std::vector<LegacyDocumentChunk> const& legacy_chunks)
{
    return storage.write(VaultId(artifact.vault_id), [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        DocumentArtifact stored = artifact;
        if (stored.hlc_timestamp.empty()) // passages that it has lost are deleted with the same stamp
            stored.hlc_timestamp = TRY(db.stamp());
        return write_document(db, cipher, stored, chunks, legacy_chunks);
    });
}

Result<PlacedDocument> replace_document(Storage& storage, DocumentArtifact const& artifact,
    std::vector<DocumentChunkV2> const& chunks, std::vector<LegacyDocumentChunk> const& legacy_chunks)
{
    VaultId const vault(artifact.vault_id);
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<PlacedDocument> {
        DocumentArtifact stored = artifact;
        stored.hlc_timestamp = TRY(db.stamp());
        TRY(keep_place(db, stored.artifact_id));
        TRY(write_document(db, cipher, stored, chunks, legacy_chunks));
        std::vector<std::string> displaced = TRY(take_place(db, vault, stored));
        return PlacedDocument {std::move(stored), std::move(displaced)};
    });
}

Result<std::optional<PlacedDocument>> move_document(
    Storage& storage, DocumentArtifact const& known, std::function<void(DocumentArtifact&)> const& change)
{
    VaultId const vault(known.vault_id);
    return storage.write(vault, [&](Connection& db) -> Result<std::optional<PlacedDocument>> {
        auto stored = TRY(get_document_artifact(db, vault, known.artifact_id));
        if (!stored || stored->content_blake3 != known.content_blake3 || !TRY(has_its_text(db, *stored)))
            return std::nullopt;
        change(*stored);
        stored->hlc_timestamp = TRY(db.stamp());
        TRY(keep_place(db, stored->artifact_id));
        TRY(insert_document_artifact(db, *stored, vault));
        std::vector<std::string> displaced = TRY(take_place(db, vault, *stored));
        return PlacedDocument {std::move(*stored), std::move(displaced)};
    });
}

Result<std::vector<std::string>> list_document_places(
    Storage& storage, VaultId const& vault, std::string_view artifact_id)
{
    std::vector<std::string> places;
    TRY(storage.read(vault, [&](Connection& db) {
        return db.each(
            "SELECT path FROM document_places WHERE artifact_id = ?1 ORDER BY last_seen_ms DESC",
            [&](Row const& row) { places.emplace_back(row.text(0)); }, artifact_id);
    }));
    return places;
}

Result<void> leave_places(Storage& storage, VaultId const& vault, std::string_view artifact_id,
    std::vector<std::string> const& paths, std::string_view successor_id)
{
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        for (std::string const& path : paths)
            TRY(retreat_from(db, path, artifact_id));
        if (TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM document_places WHERE artifact_id = ?1)", artifact_id)))
            return {};
        TRY(db.run("UPDATE work_actions SET artifact_id = ?1, hlc_timestamp = ?3 WHERE artifact_id = ?2", successor_id,
            artifact_id, TRY(db.stamp())));
        Deletion const deletion = TRY(deletion_now(storage, db, std::string(REPLACED)));
        TRY(erase_record(db, vault, RecordKind::Document, artifact_id, deletion));
        // The graph tells what was in it.
        TRY(erase_record(db, vault, RecordKind::KgEntity, fmt::format("doc:{}", artifact_id), deletion));
        return {};
    });
}

Result<void> insert_placeholder_artifacts(
    Connection& db, std::vector<DocumentChunkV2> const& chunks, VaultId const& vault)
{
    for (DocumentChunkV2 const& chunk : chunks) {
        TRY(db.run(
            "INSERT INTO document_artifacts (artifact_id, vault_id, source_kind, title, file_path_or_url, "
            "content_blake3, byte_len, chunk_count, first_seen_ms, last_accessed_ms, hlc_timestamp, "
            "origin_device_id, app_name, source_path) VALUES (?1, ?2, 'plainText', 'Document Artifact', ?3, '', 0, "
            "0, ?4, ?4, '', 'remote_sync', ?5, ?6) ON CONFLICT(artifact_id) DO NOTHING",
            chunk.artifact_id, vault.text(), chunk.source_path.value_or(""), chunk.created_at_ms, chunk.app_name,
            chunk.source_path));
    }
    return {};
}

} // namespace vembra::storage
