#include "graph/entities.h"

#include "crypto/labels.h"
#include "storage/databases/save_records.h"

namespace vembra::graph {

using records::KgEntity;
using storage::ColumnCipher;
using storage::Connection;

Result<int64_t> upsert_kg_entity(Connection& db, ColumnCipher const& cipher, KgEntity entity)
{
    auto const stored = TRY(storage::load_first<KgEntity>(db, &cipher,
        "WHERE vault_id = ?1 AND canonical_name_hmac = ?2 AND entity_type = ?3", cipher.vault().text(),
        cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, entity.canonical_name), entity.entity_type));
    if (stored) {
        entity.entity_id = stored->entity_id;
        entity.canonical_name = stored->canonical_name; // as it was first written
    }
    return storage::upsert(db, cipher, entity);
}

Result<void> upsert_kg_entities(storage::Storage& storage, std::span<KgEntity const> entities)
{
    return storage::save_records(storage, entities, upsert_kg_entity);
}

} // namespace vembra::graph
