#include "rag/vault_reader.h"

#include "base/log.h"
#include "storage/chunk_search.h"
#include "storage/documents.h"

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

std::vector<DocumentSearchHit> VaultReader::search_passages(std::string_view question, size_t limit)
{
    return read(
        [&](storage::Storage& storage) { return documents::search_chunks_fts(storage, m_vault, question, limit); });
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

std::vector<DocumentChunkV2> const& VaultReader::passages_of(std::string const& artifact_id)
{
    auto const [place, is_new] = m_passages.try_emplace(artifact_id);
    if (is_new)
        place->second = read([&](storage::Storage& storage) {
            return storage.read(m_vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
                return documents::list_artifact_chunks_v2(db, cipher, artifact_id);
            });
        });
    return place->second;
}

std::optional<DocumentChunkV2> VaultReader::passage(std::string_view chunk_id)
{
    return read([&](storage::Storage& storage) {
        return storage.read(m_vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return documents::get_chunk_v2(db, cipher, chunk_id);
        });
    });
}

std::vector<DocumentChunkV2> VaultReader::passages_around(std::string_view artifact_id, uint32_t index)
{
    return read([&](storage::Storage& storage) {
        return storage.read(m_vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return documents::load_chunk_window(
                db, cipher, artifact_id, std::max<int64_t>(int64_t(index) - 1, 0), int64_t(index) + 1);
        });
    });
}

} // namespace vembra::rag
