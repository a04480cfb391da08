#include "graph/entities.h"

#include "crypto/labels.h"
#include "storage/storage.h"

#include <fmt/format.h>
#include <map>

namespace vembra::graph {

using records::KgEntity;
using storage::ColumnCipher;
using storage::Connection;

// In the form of the clock stamps that other rows have, so that it sorts among them.
static std::string update_stamp(KgEntity const& entity)
{
    return fmt::format("{:012x}:0000:00000000", entity.updated_at_ms);
}

static Result<void> upsert_entity(Connection& db, ColumnCipher const& cipher, KgEntity const& entity)
{
    std::string const& vault = cipher.vault().text();
    std::string const name_hmac = cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, entity.canonical_name);
    auto const seal_summary = [&](std::string const& id) -> Result<std::optional<std::string>> {
        return entity.summary ? std::optional(TRY(cipher.seal(id, *entity.summary))) : std::nullopt;
    };
    auto const known = TRY(db.first<std::string>(
        "SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND canonical_name_hmac = ?2 AND entity_type = ?3",
        vault, name_hmac, entity.entity_type));
    if (known) {
        TRY(db.run("UPDATE kg_entities SET summary = COALESCE(?2, summary), "
                   "embedding_int8 = COALESCE(?3, embedding_int8), updated_at_ms = ?4, updated_at_hlc = ?5 "
                   "WHERE entity_id = ?1",
            *known, TRY(seal_summary(*known)), entity.embedding_int8, entity.updated_at_ms, update_stamp(entity)));
        return {};
    }
    // What another vault has sealed can't be opened in this one.
    TRY(db.run("INSERT INTO kg_entities (entity_id, vault_id, canonical_name, canonical_name_hmac, entity_type, "
               "summary, embedding_int8, created_at_ms, updated_at_ms, updated_at_hlc) "
               "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10) ON CONFLICT(entity_id) DO UPDATE SET "
               "vault_id = excluded.vault_id, canonical_name = excluded.canonical_name, "
               "canonical_name_hmac = excluded.canonical_name_hmac, entity_type = excluded.entity_type, "
               "summary = COALESCE(excluded.summary, "
               "CASE WHEN kg_entities.vault_id = excluded.vault_id THEN kg_entities.summary END), "
               "embedding_int8 = COALESCE(excluded.embedding_int8, kg_entities.embedding_int8), "
               "updated_at_ms = excluded.updated_at_ms, updated_at_hlc = excluded.updated_at_hlc",
        entity.entity_id, vault, TRY(cipher.seal(entity.entity_id, entity.canonical_name)), name_hmac,
        entity.entity_type, TRY(seal_summary(entity.entity_id)), entity.embedding_int8, entity.created_at_ms,
        entity.updated_at_ms, update_stamp(entity)));
    return {};
}

Result<void> upsert_kg_entities(storage::Storage& storage, std::span<KgEntity const> entities)
{
    std::map<VaultId, std::vector<KgEntity const*>> vaults;
    for (KgEntity const& entity : entities)
        vaults[VaultId(entity.vault_id)].push_back(&entity);
    for (auto const& [vault, own] : vaults) {
        TRY(storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            for (KgEntity const* entity : own)
                TRY(upsert_entity(db, cipher, *entity));
            return {};
        }));
    }
    return {};
}

} // namespace vembra::graph
