#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/documents/newest_document.h"
#include "storage/vaults/find_in_vaults.h"

#include <fmt/format.h>
#include <unordered_set>

namespace vembra::storage {

Result<std::vector<DocumentArtifact>> list_document_artifacts(Storage& storage, VaultId const& vault, size_t limit)
{
    return storage.read(vault, [&](Connection& db) {
        return load<DocumentArtifact>(db, nullptr,
            "WHERE vault_id = ?1 AND file_path_or_url NOT LIKE 'vembra://%' ORDER BY last_accessed_ms DESC LIMIT ?2",
            vault.text(), std::clamp<size_t>(limit, 1, 2000));
    });
}

Result<std::optional<DocumentArtifact>> newest_document(Storage& storage, VaultId const& vault)
{
    return storage.read(vault, [&](Connection& db) {
        return load_first<DocumentArtifact>(
            db, nullptr, "WHERE +vault_id = ?1 ORDER BY rowid DESC LIMIT 1", vault.text());
    });
}

Result<std::vector<DocumentArtifact>> list_artifacts_touched_between(
    Connection& db, VaultId const& vault, int64_t start_ms, int64_t end_ms, size_t limit)
{
    return load<DocumentArtifact>(db, nullptr,
        "WHERE vault_id = ?1 AND source_kind NOT IN ('uiaViewport', 'UiaViewport') "
        "AND COALESCE(app_name, '') NOT LIKE 'connector:%' AND (last_accessed_ms >= ?2 OR first_seen_ms >= ?2) AND "
        "first_seen_ms <= ?3 "
        "ORDER BY last_accessed_ms DESC LIMIT ?4",
        vault.text(), start_ms, end_ms, limit);
}

Result<std::optional<DocumentArtifact>> find_artifact_in_vaults(Storage& storage, std::string_view artifact_id)
{
    return find_in_vaults(storage, [&](Connection& db) {
        return load_first<DocumentArtifact>(db, nullptr, "WHERE artifact_id = ?1", artifact_id);
    });
}

Result<std::vector<std::string>> list_documents_without_overview(Storage& storage, VaultId const& vault)
{
    return storage.read(vault, [&](Connection& db) -> Result<std::vector<std::string>> {
        std::vector<std::string> ids;
        TRY(db.each(
            "SELECT artifact_id FROM document_artifacts a WHERE vault_id = ?1 AND NOT EXISTS "
            "(SELECT 1 FROM document_chunks_v2 WHERE chunk_id = a.artifact_id || '#intel_overview') "
            "ORDER BY last_accessed_ms DESC",
            [&](Row const& row) { ids.emplace_back(row.text(0)); }, vault.text()));
        return ids;
    });
}

Result<std::optional<DocumentArtifact>> find_artifact_by_path(
    Storage& storage, VaultId const& vault, std::string_view path_or_url)
{
    return storage.read(vault, [&](Connection& db) {
        return load_first<DocumentArtifact>(db, nullptr,
            "WHERE file_path_or_url = ?1 AND +vault_id = ?2 ORDER BY last_accessed_ms DESC LIMIT 1", path_or_url,
            vault.text());
    });
}

Result<std::optional<DocumentArtifact>> find_artifact_by_path_end(
    Storage& storage, VaultId const& vault, std::string_view end)
{
    auto found = TRY(storage.read(vault, [&](Connection& db) {
        return load<DocumentArtifact>(db, nullptr,
            "WHERE vault_id = ?1 AND substr(file_path_or_url, -length(?2)) = ?2 LIMIT 2", vault.text(), end);
    }));
    return found.size() == 1 ? std::optional(std::move(found[0])) : std::nullopt;
}

Result<std::vector<DocumentChunkV2>> list_artifact_chunks_v2(
    Connection& db, ColumnCipher const& cipher, std::string_view artifact_id, std::optional<size_t> limit)
{
    return load<DocumentChunkV2>(db, &cipher,
        "WHERE artifact_id = ?1 AND vault_id = ?2 ORDER BY chunk_index ASC LIMIT ?3", artifact_id,
        cipher.vault().text(), limit ? int64_t(*limit) : -1);
}

Result<std::vector<DocumentChunkV2>> load_artifact_chunks_v2(Storage& storage, std::string_view artifact_id)
{
    auto const document = TRY(find_artifact_in_vaults(storage, artifact_id));
    if (!document)
        return std::vector<DocumentChunkV2>();
    return storage.read(VaultId(document->vault_id),
        [&](Connection& db, ColumnCipher const& cipher) { return list_artifact_chunks_v2(db, cipher, artifact_id); });
}

Result<bool> has_its_text(Connection& db, DocumentArtifact const& artifact)
{
    if (artifact.chunk_count == 0)
        return true;
    return db.one<bool>("SELECT EXISTS (SELECT 1 FROM document_chunks_v2 WHERE artifact_id = ?1) "
                        "OR EXISTS (SELECT 1 FROM document_chunks WHERE artifact_id = ?1)",
        artifact.artifact_id);
}

Result<std::optional<DocumentArtifact>> get_document_artifact(
    Connection& db, VaultId const& vault, std::string_view artifact_id)
{
    return load_first<DocumentArtifact>(
        db, nullptr, "WHERE artifact_id = ?1 AND vault_id = ?2", artifact_id, vault.text());
}

Result<std::optional<DocumentChunkV2>> get_chunk_v2(
    Connection& db, ColumnCipher const& cipher, std::string_view chunk_id)
{
    return load_first<DocumentChunkV2>(
        db, &cipher, "WHERE chunk_id = ?1 AND vault_id = ?2", chunk_id, cipher.vault().text());
}

Result<std::vector<DocumentChunkV2>> load_chunk_window(
    Connection& db, ColumnCipher const& cipher, std::string_view artifact_id, int64_t first_index, int64_t last_index)
{
    return load<DocumentChunkV2>(db, &cipher,
        "WHERE artifact_id = ?1 AND vault_id = ?4 AND chunk_index BETWEEN ?2 AND ?3 "
        "AND chunk_id NOT LIKE '%#intel_overview' "
        "AND (section_heading IS NULL OR section_heading NOT LIKE '%Overview%') ORDER BY chunk_index ASC",
        artifact_id, first_index, last_index, cipher.vault().text());
}

Result<std::vector<std::pair<DocumentArtifact, DocumentChunkV2>>> load_artifacts_with_chunks(
    Connection& db, ColumnCipher const& cipher, int64_t row_limit, size_t wanted)
{
    // The schema has an index for this condition on passages, which serves it only as long as both read alike.
    static std::string const sql = fmt::format(
        "SELECT {}, {} FROM document_chunks_v2 c JOIN document_artifacts a ON a.artifact_id = c.artifact_id "
        "WHERE c.vault_id = ?1 AND a.file_path_or_url NOT LIKE 'vembra://%' AND (c.chunk_id LIKE '%#intel_overview' "
        "OR c.section_heading LIKE '%overview%') "
        "ORDER BY (CASE WHEN c.chunk_id LIKE '%#intel_overview' THEN 0 ELSE 1 END), a.last_accessed_ms DESC LIMIT ?2",
        DocumentArtifact::record().columns_of("a"), DocumentChunkV2::record().columns_of("c"));
    int const chunk_column = int(DocumentArtifact::record().fields.size());

    std::vector<std::pair<DocumentArtifact, DocumentChunkV2>> found;
    std::unordered_set<std::string> taken;
    TRY(db.each(
        sql,
        [&](Row const& row) -> Result<void> {
            // Written overviews come first, so a document's first row is its best.
            if ((!found.empty() && found.size() >= wanted) || !taken.emplace(row.text(0)).second)
                return {};
            auto overview = read_record<DocumentChunkV2>(row, &cipher, chunk_column);
            if (!overview && overview.error().code == ErrorCode::Unreadable)
                return {}; // one damaged row must not keep all others from being found
            found.emplace_back(TRY(read_record<DocumentArtifact>(row)), TRY(std::move(overview)));
            return {};
        },
        cipher.vault().text(), row_limit));
    return found;
}

} // namespace vembra::storage
