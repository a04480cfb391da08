#include "storage/documents/put_aside.h"

namespace vembra::storage {

VaultId const& put_aside()
{
    static VaultId const vault("quarantine");
    return vault;
}

Result<std::vector<DocumentArtifact>> list_put_aside(Storage& storage)
{
    constexpr size_t MOST = 1000;
    return list_document_artifacts(storage, put_aside(), MOST);
}

Result<bool> keep_put_aside(Storage& storage, std::string_view artifact_id)
{
    std::vector<DocumentChunkV2> passages;
    auto document = TRY(storage.read(
        put_aside(), [&](Connection& db, ColumnCipher const& cipher) -> Result<std::optional<DocumentArtifact>> {
            passages = TRY(list_artifact_chunks_v2(db, cipher, artifact_id));
            return get_document_artifact(db, put_aside(), artifact_id);
        }));
    if (!document)
        return false;
    document->vault_id = VaultId::personal().text();
    document->hlc_timestamp.clear(); // other computers get it now
    for (DocumentChunkV2& passage : passages) {
        passage.vault_id = document->vault_id;
        passage.hlc_timestamp.clear();
        passage.embedding_int8.clear();
    }
    TRY(save_document(storage, *document, passages));
    return true;
}

} // namespace vembra::storage
