#include "storage/vaults/column_ciphers.h"

#include "base/lists.h"
#include "storage/storage.h"

namespace vembra::storage {

Result<void> collect_row_vault_ids(Connection& db, std::vector<VaultId>& vaults)
{
    return db.each("SELECT vault_id FROM activity_sessions UNION SELECT vault_id FROM document_chunks_v2 "
                   "UNION SELECT vault_id FROM decisions_and_notes UNION SELECT vault_id FROM kg_entities "
                   "UNION SELECT vault_id FROM semantic_facts UNION SELECT vault_id FROM procedural_memories",
        [&](Row const& row) { add_new(vaults, VaultId(row.text(0))); });
}

Result<ColumnCiphers> ciphers_of_rows(Storage& storage, VaultId const& vault)
{
    std::vector<VaultId> vaults;
    TRY(storage.read(vault, [&](Connection& db) { return collect_row_vault_ids(db, vaults); }));
    ColumnCiphers ciphers;
    for (VaultId const& id : vaults) {
        if (auto cipher = storage.cipher(id))
            ciphers.emplace(id.text(), std::move(*cipher));
    }
    return ciphers;
}

} // namespace vembra::storage
