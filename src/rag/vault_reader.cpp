#include "rag/vault_reader.h"

#include "base/log.h"
#include "base/text.h"
#include "rag/scope_checks.h"
#include "storage/documents/documents.h"

#include <algorithm>

namespace vembra::rag {

using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;

void VaultReader::note(Error error)
{
    if (m_failure && m_failure->message == error.message)
        return;
    log::warn("vembra_core::rag", "Vault {} can't be read: {}", m_vault.text(), error.message);
    if (!m_failure)
        m_failure = std::move(error);
}

void VaultReader::weigh(storage::QuestionWords& words)
{
    for (storage::QuestionWord& word : words) {
        if (auto const counted = m_passages_with.find(word.term()); counted != m_passages_with.end())
            word.passages = counted->second;
    }
    words = read_rows([&](storage::Connection& db) -> Result<storage::QuestionWords> {
        TRY(storage::weigh(db, words));
        return words;
    });
    for (storage::QuestionWord const& word : words)
        m_passages_with[word.term()] = word.passages;
}

std::vector<DocumentSearchHit> VaultReader::rank_passages(storage::PassageQuery const& query)
{
    return read_rows([&](storage::Connection& db) { return storage::rank_passages(db, m_vault, query); });
}

std::optional<std::string> VaultReader::excerpt_of(
    std::string_view chunk_id, std::string_view text, storage::Excerpts& excerpts)
{
    return read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::excerpt_of(db, cipher, chunk_id, text, excerpts);
    });
}

template <typename... Args>
static Result<std::vector<DocumentArtifact>> load_documents(
    storage::Connection& db, VaultId const& vault, std::string_view condition, Args const&... args)
{
    std::vector<DocumentArtifact> documents;
    std::string const sql =
        "SELECT artifact_id, source_kind, title, file_path_or_url, project_name, last_accessed_ms, first_seen_ms "
        "FROM document_artifacts WHERE vault_id = ?1 AND file_path_or_url NOT LIKE 'vembra://%' "
        + std::string(condition) + " ORDER BY last_accessed_ms DESC";
    TRY(db.each(
        sql,
        [&](storage::Row const& row) {
            documents.push_back({.artifact_id = row.get<std::string>(0),
                .vault_id = vault.text(),
                .source_kind = records::parse_source_kind(row.text(1)),
                .title = row.get<std::string>(2),
                .file_path_or_url = row.get<std::string>(3),
                .project_name = row.get<std::optional<std::string>>(4),
                .first_seen_ms = row.get<int64_t>(6),
                .last_accessed_ms = row.get<int64_t>(5)});
        },
        vault.text(), args...));
    return documents;
}

std::vector<DocumentArtifact> const& VaultReader::documents()
{
    if (!m_documents)
        m_documents = read_rows([&](storage::Connection& db) { return load_documents(db, m_vault, ""); });
    return *m_documents;
}

std::vector<DocumentArtifact> VaultReader::documents_used_between(int64_t start_ms, int64_t end_ms)
{
    // Some times are in seconds.
    auto found = read_rows([&](storage::Connection& db) {
        return load_documents(db, m_vault,
            "AND (last_accessed_ms BETWEEN ?2 AND ?3 OR last_accessed_ms BETWEEN ?2 / 1000 AND ?3 / 1000)", start_ms,
            end_ms);
    });
    std::erase_if(found, [&](DocumentArtifact const& document) {
        int64_t const time = epoch_ms(document.last_accessed_ms);
        return time < start_ms || time >= end_ms;
    });
    return found;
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

bool VaultReader::has_document(std::span<std::string const> names)
{
    DocumentNames const wanted(names);
    return std::ranges::any_of(documents(),
        [&](DocumentArtifact const& document) { return wanted.match(document.file_path_or_url, document.title); });
}

std::vector<std::pair<std::string, std::string>> VaultReader::authors()
{
    return read_rows([&](storage::Connection& db) -> Result<std::vector<std::pair<std::string, std::string>>> {
        std::vector<std::pair<std::string, std::string>> authors;
        TRY(db.each(
            "SELECT a.artifact_id, person.value FROM document_artifacts a, json_each(CASE WHEN "
            "json_valid(a.metadata_json) THEN a.metadata_json ELSE '{}' END, '$.authorsOrCreators') person "
            "WHERE a.vault_id = ?1 ORDER BY a.last_accessed_ms DESC",
            [&](storage::Row const& row) { authors.emplace_back(row.text(0), row.text(1)); }, m_vault.text()));
        return authors;
    });
}

bool VaultReader::has_folder(std::string_view path)
{
    std::string const folder = normalize_scope_path(path) + "/";
    return std::ranges::any_of(projects(), [&](auto const& project) { return path_within(project.root_path, path); })
        || read_rows([&](storage::Connection& db) {
               return db.one<bool>("SELECT EXISTS(SELECT 1 FROM document_artifacts WHERE "
                                   "LOWER(REPLACE(file_path_or_url, '\\', '/')) BETWEEN ?1 AND ?2)",
                   folder, folder + "\U0010FFFF");
           });
}

std::optional<DocumentChunkV2> VaultReader::passage(std::string_view chunk_id)
{
    return read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::get_chunk_v2(db, cipher, chunk_id);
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
    return read_rows([&](storage::Connection& db) { return storage::get_document_artifact(db, m_vault, artifact_id); });
}

std::vector<DocumentChunkV2> VaultReader::first_passages_of(std::string const& artifact_id, size_t count)
{
    return read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::list_artifact_chunks_v2(db, cipher, artifact_id, count);
    });
}

std::vector<storage::ProjectPlace> const& VaultReader::projects()
{
    if (!m_projects)
        m_projects = read_rows([&](storage::Connection& db) { return storage::list_project_places(db, m_vault); });
    return *m_projects;
}

std::optional<std::string> VaultReader::project_at(std::string_view path)
{
    auto const found = std::ranges::find_if(projects(),
        [&](auto const& project) { return !project.root_path.empty() && path_within(path, project.root_path); });
    return found == projects().end() ? std::nullopt : std::optional(found->name);
}

std::optional<std::string> VaultReader::workspace_of(std::optional<std::string> const& project, std::string_view path)
{
    std::string_view found;
    for (storage::ProjectPlace const& known : projects()) {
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
