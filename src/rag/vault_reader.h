#pragma once

#include "rag/query/document_names.h"
#include "records/documents.h"
#include "storage/activity/projects.h"
#include "storage/search/chunk_search.h"
#include "storage/storage.h"

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace vembra::rag {

// What one question reads of its vault. The parts of a compound question share it, so that nothing is read twice. A
// read that fails gives nothing; the first failure is kept, because "I can't read it" is another answer than "there is
// nothing".
class VaultReader {
public:
    VaultReader(storage::Storage& storage, VaultId vault)
        : m_storage(storage)
        , m_vault(std::move(vault))
    {
    }

    VaultId const& vault() const { return m_vault; }
    std::optional<Error> const& failure() const { return m_failure; }

    void weigh(storage::QuestionWords&);
    std::vector<records::DocumentSearchHit> rank_passages(storage::PassageQuery const&);
    // What is shown of a passage; nothing when it has been shown already.
    std::optional<std::string> excerpt_of(std::string_view chunk_id, std::string_view text, storage::Excerpts&);

    // The most recently used first, as far as needed to choose among them: identifier, title, path, kind, project,
    // time.
    std::vector<records::DocumentArtifact> const& documents();
    std::vector<records::DocumentArtifact> documents_used_between(int64_t start_ms, int64_t end_ms);
    DocumentNames document_names(std::span<std::string const> names); // as they are meant among these documents
    bool has_document(std::span<std::string const> names);
    // The documents' identifiers with the names of those who wrote them, as far as that was found out.
    std::vector<std::pair<std::string, std::string>> authors();
    bool has_folder(std::string_view path); // whether something known lies in it
    std::optional<records::DocumentArtifact> document(std::string_view artifact_id);
    std::optional<records::DocumentChunkV2> passage(std::string_view chunk_id);
    std::unordered_set<std::string> passage_ids_of(std::string_view artifact_id);
    std::vector<records::DocumentChunkV2> first_passages_of(std::string const& artifact_id, size_t count);
    std::vector<storage::ProjectPlace> const& projects();
    std::optional<std::string> project_at(std::string_view path); // in whose folder it lies
    // The folder of the project that an item belongs to.
    std::optional<std::string> workspace_of(std::optional<std::string> const& project, std::string_view path);

    // What the function gives, or an empty value.
    template <typename Function> auto read(Function&& function)
    {
        auto result = function(m_storage);
        if (result)
            return std::move(*result);
        note(std::move(result).error());
        return typename std::decay_t<decltype(result)>::value_type();
    }

    // The same on the vault's own database: fn(Connection&) or fn(Connection&, ColumnCipher const&).
    template <typename Function> auto read_rows(Function&& fn)
    {
        return read([&](storage::Storage& storage) { return storage.read(m_vault, fn); });
    }

private:
    void note(Error);

    storage::Storage& m_storage;
    VaultId m_vault;
    std::optional<Error> m_failure;
    std::map<std::string, int64_t> m_passages_with; // words that an earlier part of the question has, too
    std::optional<std::vector<records::DocumentArtifact>> m_documents;
    std::optional<std::vector<storage::ProjectPlace>> m_projects;
};

} // namespace vembra::rag
