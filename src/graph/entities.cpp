#include "graph/entities.h"

#include "base/time.h"
#include "crypto/labels.h"
#include "protocol/hlc.h"
#include "storage/databases/save_records.h"
#include "vector/embedder.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace vembra::graph {

using records::KgEntity;
using storage::ColumnCipher;
using storage::Connection;

// Entities travel without a clock stamp, and the later one wins by its time. So what is written here now has to be
// later than what is replaced, or was deleted before, though another computer's clock may be ahead.
static Result<void> pass_earlier_versions(Connection& db, std::optional<KgEntity> const& stored, KgEntity& entity)
{
    if (stored && stored->updated_at_ms > entity.updated_at_ms)
        entity.updated_at_ms = stored->updated_at_ms + 1;
    auto const deleted = TRY(db.first<std::string>(
        "SELECT MAX(hlc_timestamp) FROM sync_tombstones WHERE entity_id = id_in_tombstone('kgEntity', ?1)",
        entity.entity_id));
    if (auto const stamp = protocol::parse_hlc(deleted.value_or("")))
        entity.updated_at_ms = std::max(entity.updated_at_ms, int64_t(stamp->physical_ms) + 1);
    return {};
}

// Gives it the identifier under which it is stored.
static Result<int64_t> merge_entity(Connection& db, ColumnCipher const& cipher, KgEntity& entity)
{
    auto const stored = TRY(storage::load_first<KgEntity>(db, &cipher,
        "WHERE vault_id = ?1 AND canonical_name_hmac = ?2 AND entity_type = ?3", cipher.vault().text(),
        cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, entity.canonical_name), entity.entity_type));
    if (stored) {
        entity.entity_id = stored->entity_id;
        entity.canonical_name = stored->canonical_name; // as it was first written
    }
    if (!entity.updated_at_hlc)
        TRY(pass_earlier_versions(db, stored, entity));
    return storage::upsert(db, cipher, entity);
}

Result<int64_t> upsert_kg_entity(Connection& db, ColumnCipher const& cipher, KgEntity entity)
{
    return merge_entity(db, cipher, entity);
}

Result<void> upsert_kg_entities(storage::Storage& storage, std::span<KgEntity const> entities)
{
    return storage::save_records(storage, entities, upsert_kg_entity);
}

std::string free_entity_name(storage::Storage& storage, VaultId const& vault, Titled const& thing)
{
    auto const is_free = [&](std::string_view name) {
        auto const other = storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) {
            return db.first<std::string>("SELECT entity_id FROM kg_entities WHERE vault_id = ?1 "
                                         "AND canonical_name_hmac = ?2 AND entity_type = ?3 AND entity_id <> ?4",
                vault.text(), cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, name), thing.entity_type,
                thing.entity_id);
        });
        return other && !*other;
    };
    if (is_free(thing.title))
        return std::string(thing.title);
    CivilTime const at = TimeZone::local().civil(thing.at_ms);
    std::string const day = fmt::format("{} ({}-{:02}-{:02}", thing.title, at.year, at.month, at.day);
    std::string const of_day = day + ")";
    return is_free(of_day)
        ? of_day
        : fmt::format("{} {:02}:{:02}:{:02}.{:03})", day, at.hour, at.minute, at.second, at.millisecond);
}

static void embed(std::vector<KgEntity>& entities, vector::Embedder& embedder)
{
    std::vector<std::string> texts;
    for (KgEntity const& entity : entities)
        texts.push_back(
            fmt::format("{}: {} — {}", entity.entity_type, entity.canonical_name, entity.summary.value_or("")));
    auto const embeddings = embedder.embed({texts.begin(), texts.end()});
    for (size_t i = 0; embeddings && i < std::min(entities.size(), embeddings->size()); ++i) {
        ByteView const values = vector::blob_of((*embeddings)[i].values);
        entities[i].embedding_int8 = Bytes(values.begin(), values.end());
    }
}

Result<size_t> write_graph(storage::Storage& storage, VaultId const& vault, std::vector<KgEntity> entities,
    std::vector<records::KgRelation> relations, vector::Embedder* embedder)
{
    if (embedder)
        embed(entities, *embedder);
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<size_t> {
        std::map<std::string, std::string> stored_ids;
        for (KgEntity& entity : entities) {
            std::string const given = entity.entity_id;
            TRY(merge_entity(db, cipher, entity));
            stored_ids[given] = entity.entity_id;
        }
        auto const is_known = [&](std::string const& id) {
            return db.one<bool>("SELECT EXISTS(SELECT 1 FROM kg_entities WHERE entity_id = ?1)", id);
        };
        std::set<std::string> written;
        for (records::KgRelation& relation : relations) {
            for (std::string* end : {&relation.source_id, &relation.target_id}) {
                if (auto const stored = stored_ids.find(*end); stored != stored_ids.end())
                    *end = stored->second;
            }
            if (relation.source_id == relation.target_id || !TRY(is_known(relation.source_id))
                || !TRY(is_known(relation.target_id)) || !written.insert(relation.relation_id).second)
                continue;
            TRY(storage::upsert(db, cipher, relation));
        }
        return written.size();
    });
}

Result<void> close_superseded_relations(storage::Storage& storage, records::KgRelation const& current)
{
    VaultId const vault(current.vault_id);
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        TRY(db.run("UPDATE kg_relations SET valid_to = ?1, hlc_timestamp = ?2 WHERE vault_id = ?3 AND valid_to IS NULL "
                   "AND relation_id <> ?4 AND (source_id, relation_type) = "
                   "(SELECT source_id, relation_type FROM kg_relations WHERE relation_id = ?4)",
            current.valid_from, TRY(db.stamp()), vault.text(), current.relation_id));
        return {};
    });
}

} // namespace vembra::graph
