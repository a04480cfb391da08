#include "storage/documents/embeddings.h"

#include <fmt/format.h>
#include <map>

namespace vembra::storage {

// A row that is written again always gets a later time, whatever the clock does: by that a search notices the change.
static constexpr std::string_view UPSERT =
    "INSERT INTO session_embeddings_int8 ( target_id, target_kind, vault_id, model_name, dims, scale, vec_int8, "
    "summary_text, text_blake3, project_name, git_branch, app_name, app_category, start_time, duration_seconds, "
    "created_at_ms ) VALUES ( ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15, ?16 ) "
    "ON CONFLICT(target_id, target_kind) DO UPDATE SET vault_id = excluded.vault_id, model_name = excluded.model_name, "
    "dims = excluded.dims, scale = excluded.scale, vec_int8 = excluded.vec_int8, summary_text = excluded.summary_text, "
    "text_blake3 = excluded.text_blake3, project_name = excluded.project_name, git_branch = excluded.git_branch, "
    "app_name = excluded.app_name, app_category = excluded.app_category, start_time = excluded.start_time, "
    "duration_seconds = excluded.duration_seconds, created_at_ms = max(excluded.created_at_ms, created_at_ms + 1)";

static Result<void> insert_int8_embedding(
    Connection& db, ColumnCipher const& cipher, Int8EmbeddingRow const& row, int64_t now_ms)
{
    std::string const summary = TRY(cipher.seal(row.target_id, row.summary_text));
    TRY(db.run(UPSERT, row.target_id, name_of(row.target_kind), cipher.vault().text(), row.model_name,
        row.embedding.values.size(), double(row.embedding.scale), vector::blob_of(row.embedding.values), summary,
        vector::embedded_text_digest(row.summary_text), row.project_name, row.git_branch, row.app_name,
        name_of(row.app_category), row.start_time, row.duration_seconds, now_ms));
    if (row.target_kind == records::EmbeddingTargetKind::DocumentChunk)
        TRY(db.run("UPDATE document_chunks_v2 SET embedding_int8 = ?1 WHERE chunk_id = ?2 AND vault_id = ?3",
            vector::blob_of(row.embedding.values), row.target_id, cipher.vault().text()));
    return {};
}

Result<void> upsert_int8_embeddings(Storage& storage, std::span<Int8EmbeddingRow const> rows, Clock const& clock)
{
    int64_t const now_ms = clock.now_ms();
    std::map<VaultId, std::vector<Int8EmbeddingRow const*>> by_vault;
    for (Int8EmbeddingRow const& row : rows)
        by_vault[row.vault].push_back(&row);
    for (auto const& [vault, its_rows] : by_vault) {
        TRY(storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            for (Int8EmbeddingRow const* row : its_rows)
                TRY(insert_int8_embedding(db, cipher, *row, now_ms));
            return {};
        }));
    }
    return {};
}

Result<bool> is_embedded(Connection& db, records::EmbeddingTargetKind kind, std::string_view target_id,
    std::string_view text, std::string_view model_name)
{
    return db.one<bool>("SELECT EXISTS(SELECT 1 FROM session_embeddings_int8 "
                        "WHERE target_id = ?1 AND target_kind = ?2 AND text_blake3 = ?3 AND model_name = ?4)",
        target_id, name_of(kind), vector::embedded_text_digest(text), model_name);
}

Result<std::vector<std::string>> list_documents_without_vectors(
    Storage& storage, VaultId const& vault, std::string_view model_name, size_t dims)
{
    // A passage is named after its document, a "#" and its number; "$" is the character after "#". The passages' vault
    // isn't asked for: the index answers without it, and the first question after a start waits for this.
    constexpr std::string_view SQL =
        "SELECT artifact_id FROM document_artifacts a WHERE vault_id = ?1 "
        "AND EXISTS (SELECT 1 FROM document_chunks_v2 c WHERE c.artifact_id = a.artifact_id) "
        "AND NOT EXISTS (SELECT 1 FROM session_embeddings_int8 e WHERE e.target_id > a.artifact_id || '#' "
        "AND e.target_id < a.artifact_id || '$' AND e.target_kind = 'documentChunk' AND e.model_name = ?2 AND e.dims = "
        "?3) "
        "ORDER BY last_accessed_ms DESC";
    return storage.read(vault, [&](Connection& db) -> Result<std::vector<std::string>> {
        std::vector<std::string> ids;
        TRY(db.each(
            SQL, [&](Row const& row) { ids.emplace_back(row.text(0)); }, vault.text(), model_name, dims));
        return ids;
    });
}

Result<std::vector<std::string>> list_records_without_vectors(
    Storage& storage, VaultId const& vault, records::EmbeddingTargetKind kind, std::string_view model_name, size_t dims)
{
    constexpr std::string_view WITHOUT =
        " AND NOT EXISTS (SELECT 1 FROM session_embeddings_int8 e WHERE e.target_id = r.id AND e.target_kind = ?2 "
        "AND e.model_name = ?3 AND e.dims = ?4) ORDER BY ";
    std::string const sql = kind == records::EmbeddingTargetKind::Meeting
        ? fmt::format("SELECT id FROM meetings r WHERE vault_id = ?1 AND ended_at_ms IS NOT NULL "
                      "AND deleted_at_ms IS NULL{}started_at_ms DESC",
            WITHOUT)
        : fmt::format("SELECT id FROM decisions_and_notes r WHERE vault_id = ?1{}created_at DESC", WITHOUT);
    return storage.read(vault, [&](Connection& db) -> Result<std::vector<std::string>> {
        std::vector<std::string> ids;
        TRY(db.each(
            sql, [&](Row const& row) { ids.emplace_back(row.text(0)); }, vault.text(), name_of(kind), model_name,
            dims));
        return ids;
    });
}

Result<void> forget_vectors(Connection& db, records::EmbeddingTargetKind kind, std::string_view id)
{
    std::string_view const what = kind == records::EmbeddingTargetKind::DocumentChunk
        ? "target_id IN (SELECT chunk_id FROM document_chunks_v2 WHERE artifact_id = ?1)"
        : "target_id = ?1";
    TRY(db.run(
        fmt::format("DELETE FROM session_embeddings_int8 WHERE {} AND target_kind = ?2", what), id, name_of(kind)));
    return {};
}

Result<EmbeddableDocument> load_embeddable_document(
    Storage& storage, VaultId const& vault, std::string_view artifact_id)
{
    return storage.read(vault, [&](Connection& db) -> Result<EmbeddableDocument> {
        EmbeddableDocument document;
        TRY(db.each(
            "SELECT title, project_name, source_kind FROM document_artifacts WHERE artifact_id = ?1 AND vault_id = ?2",
            [&](Row const& row) {
                document.title = row.text(0);
                document.project_name = row.get<std::optional<std::string>>(1);
                document.is_code = row.text(2) == "code";
            },
            artifact_id, vault.text()));
        TRY(db.each(
            "SELECT chunk_id, contextual_text FROM document_chunks_v2 "
            "WHERE artifact_id = ?1 AND vault_id = ?2 ORDER BY chunk_index",
            [&](Row const& row) {
                document.passages.push_back({row.get<std::string>(0), row.get<std::string>(1)});
            },
            artifact_id, vault.text()));
        return document;
    });
}

Result<EmbeddingStorageStats> embedding_stats(Connection& db, VaultId const& vault)
{
    constexpr uint64_t F32_BYTES = 384 * sizeof(float);
    EmbeddingStorageStats stats;
    TRY(db.each(
        "SELECT COUNT(*), COALESCE(SUM(LENGTH(vec_int8)), 0) FROM session_embeddings_int8 WHERE vault_id = ?1",
        [&](Row const& row) {
            stats = {uint64_t(row.integer(0)), uint64_t(row.integer(1)), uint64_t(row.integer(0)) * F32_BYTES};
        },
        vault.text()));
    return stats;
}

} // namespace vembra::storage
