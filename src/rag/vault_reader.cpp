#include "rag/vault_reader.h"

#include "base/log.h"
#include "base/text.h"
#include "rag/scope_checks.h"
#include "storage/documents/documents.h"

namespace vembra::rag {

using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;
namespace documents = storage::documents;

void VaultReader::note(Error error)
{
    if (m_failure && m_failure->message == error.message)
        return;
    log::warn("vembra_core::rag", "Vault {} can't be read: {}", m_vault.text(), error.message);
    if (!m_failure)
        m_failure = std::move(error);
}

VaultReader::Words VaultReader::weigh_words(std::string_view question)
{
    return read_rows([&](storage::Connection& db) { return documents::weigh_question_words(db, question); });
}

std::vector<DocumentSearchHit> VaultReader::search_passages(
    std::string_view question, size_t limit, documents::Match match, Words const& weighed)
{
    return read([&](storage::Storage& storage) {
        return documents::search_chunks_fts(storage, m_vault, question, limit, match, weighed);
    });
}

std::vector<DocumentArtifact> const& VaultReader::documents()
{
    constexpr size_t MOST_DOCUMENTS = 1000;
    if (!m_documents)
        m_documents = read([&](storage::Storage& storage) {
            return documents::list_document_artifacts(storage, m_vault, MOST_DOCUMENTS);
        });
    return *m_documents;
}

DocumentNames VaultReader::document_names(std::span<std::string const> names)
{
    DocumentNames result(names);
    if (result.empty())
        return result;
    for (DocumentArtifact const& document : documents())
        result.note_existing(document.file_path_or_url, document.title);
    return result;
}

// A document that an older version stored has its passages in the older table only.
static Result<std::vector<DocumentChunkV2>> load_passages(storage::Connection& db, storage::ColumnCipher const& cipher,
    std::string const& artifact_id, std::optional<size_t> limit = {})
{
    auto passages = TRY(documents::list_artifact_chunks_v2(db, cipher, artifact_id, limit));
    if (!passages.empty())
        return passages;
    for (records::LegacyDocumentChunk& old : TRY(documents::list_legacy_chunks(db, cipher.vault(), artifact_id)))
        passages.push_back({.chunk_id = std::move(old.chunk_id),
            .artifact_id = artifact_id,
            .vault_id = std::move(old.vault_id),
            .chunk_index = old.chunk_index,
            .raw_text = old.text_content,
            .section_heading = std::move(old.locator_label),
            .byte_end = old.text_content.size(),
            .created_at_ms = old.created_at_ms});
    return passages;
}

std::vector<DocumentChunkV2> const& VaultReader::passages_of(std::string const& artifact_id)
{
    auto const [place, is_new] = m_passages.try_emplace(artifact_id);
    if (is_new)
        place->second = read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return load_passages(db, cipher, artifact_id);
        });
    return place->second;
}

std::vector<DocumentChunkV2> VaultReader::first_passages_of(std::string const& artifact_id, size_t count)
{
    if (auto const known = m_passages.find(artifact_id); known != m_passages.end()) {
        auto const first = std::span(known->second).first(std::min(known->second.size(), count));
        return {first.begin(), first.end()};
    }
    auto passages = read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return load_passages(db, cipher, artifact_id, count);
    });
    passages.resize(std::min(passages.size(), count)); // the older table gives all
    return passages;
}

std::optional<DocumentChunkV2> VaultReader::passage(std::string_view chunk_id)
{
    return read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return documents::get_chunk_v2(db, cipher, chunk_id);
    });
}

std::vector<DocumentChunkV2> VaultReader::passages_around(std::string_view artifact_id, uint32_t index)
{
    return read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return documents::load_chunk_window(
            db, cipher, artifact_id, std::max<int64_t>(int64_t(index) - 1, 0), int64_t(index) + 1);
    });
}

std::unordered_set<std::string> VaultReader::passage_ids_of(std::string_view artifact_id)
{
    return read_rows([&](storage::Connection& db) -> Result<std::unordered_set<std::string>> {
        std::unordered_set<std::string> ids;
        TRY(db.each(
            "SELECT chunk_id FROM document_chunks_v2 WHERE artifact_id = ?1 AND vault_id = ?2",
            [&](storage::Row const& row) { ids.emplace(row.text(0)); }, artifact_id, m_vault.text()));
        return ids;
    });
}

std::optional<DocumentArtifact> VaultReader::document(std::string_view artifact_id)
{
    return read_rows(
        [&](storage::Connection& db) { return documents::get_document_artifact(db, m_vault, artifact_id); });
}

std::vector<storage::projects::ProjectPlace> const& VaultReader::projects()
{
    if (!m_projects)
        m_projects =
            read_rows([&](storage::Connection& db) { return storage::projects::list_project_places(db, m_vault); });
    return *m_projects;
}

std::optional<std::string> VaultReader::workspace_of(std::optional<std::string> const& project, std::string_view path)
{
    std::string_view found;
    for (storage::projects::ProjectPlace const& known : projects()) {
        if (known.root_path.empty())
            continue;
        if (path_within(path, known.root_path))
            return known.root_path;
        if (project && text::equals_ignoring_ascii_case(*project, known.name))
            found = known.root_path;
    }
    return found.empty() ? std::nullopt : std::optional<std::string>(found);
}

} // namespace vembra::rag
