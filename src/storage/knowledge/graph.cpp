#include "storage/knowledge/graph.h"

#include "base/text.h"
#include "crypto/labels.h"
#include "storage/databases/record_rows.h"

#include <algorithm>
#include <limits>
#include <unordered_set>

namespace vembra::storage {

namespace {
struct Reach {
    uint64_t steps;
    size_t most_entities;
    int64_t most_relations = -1; // of one entity
    int64_t moment_ms = std::numeric_limits<int64_t>::max(); // only what holds on
};
struct Surroundings {
    std::vector<std::string> entities; // in the order in which they were found
    std::vector<KgRelation> relations;
};

Result<Surroundings> walk(Connection& db, VaultId const& vault, std::vector<std::string> from, Reach const& reach)
{
    Surroundings around {.entities = std::move(from)}; // the last step's stand at its end
    std::vector<std::string>& found = around.entities;
    std::unordered_set<std::string> visited(found.begin(), found.end());
    std::unordered_set<std::string> walked;
    size_t next = 0;
    for (uint64_t step = 0; step < reach.steps && found.size() < reach.most_entities; ++step) {
        for (size_t const end = found.size(); next < end; ++next) {
            std::string const here = found[next];
            for (KgRelation& relation : TRY(load<KgRelation>(db, nullptr,
                     "WHERE vault_id = ?1 AND (source_id = ?2 OR target_id = ?2) AND valid_from <= ?3 "
                     "AND (valid_to IS NULL OR valid_to > ?3) LIMIT ?4",
                     vault.text(), here, reach.moment_ms, reach.most_relations))) {
                if (!walked.insert(relation.relation_id).second)
                    continue;
                std::string const& other = relation.source_id == here ? relation.target_id : relation.source_id;
                if (found.size() < reach.most_entities && visited.insert(other).second)
                    found.push_back(other);
                around.relations.push_back(std::move(relation));
            }
        }
    }
    return around;
}
} // namespace

Result<std::vector<std::string>> find_kg_entities(
    Connection& db, ColumnCipher const& cipher, std::vector<std::string> const& names)
{
    std::vector<std::string> hashes;
    for (std::string const& name : names)
        hashes.push_back(cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, name));
    std::vector<std::string> found;
    TRY(db.each(
        "SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND canonical_name_hmac IN ("
            + placeholders(2, hashes.size()) + ")",
        [&](Row const& row) { found.emplace_back(row.text(0)); }, cipher.vault().text(), hashes));
    return found;
}

Result<std::vector<KgRelation>> load_kg_relations_around(
    Connection& db, VaultId const& vault, std::vector<std::string> entities, int64_t moment_ms)
{
    Reach const reach {.steps = 2, .most_entities = 100, .most_relations = 100, .moment_ms = moment_ms};
    return TRY(walk(db, vault, std::move(entities), reach)).relations;
}

records::RecordTable const& KnowledgeGraphSubgraph::record()
{
    using G = KnowledgeGraphSubgraph;
    using records::field;
    static records::RecordTable const table("KnowledgeGraphSubgraph", "",
        {
            field(&G::entities, "entities"),
            field(&G::relations, "relations"),
            field(&G::query_node, "query_node"),
            field(&G::hop_count, "hop_count"),
        });
    return table;
}

Result<KnowledgeGraphSubgraph> load_entity_neighbourhood(
    Connection& db, ColumnCipher const& cipher, std::string_view entity_id, uint64_t depth, size_t most_entities)
{
    constexpr uint64_t MOST_STEPS = 5;
    Surroundings around = TRY(walk(db, cipher.vault(), {std::string(entity_id)},
        {.steps = std::min(depth, MOST_STEPS), .most_entities = most_entities}));
    KnowledgeGraphSubgraph graph {
        .relations = std::move(around.relations), .query_node = std::string(entity_id), .hop_count = depth};
    for (std::string const& id : around.entities) {
        if (auto entity = TRY(
                load_first<KgEntity>(db, &cipher, "WHERE entity_id = ?1 AND vault_id = ?2", id, cipher.vault().text())))
            graph.entities.push_back(std::move(*entity));
    }
    return graph;
}

Result<std::vector<KgEntity>> list_kg_entities(
    Connection& db, ColumnCipher const& cipher, std::optional<std::string> const& entity_type)
{
    return load<KgEntity>(db, &cipher,
        "WHERE vault_id = ?1 AND (?2 IS NULL OR entity_type = ?2) ORDER BY updated_at_ms DESC", cipher.vault().text(),
        entity_type);
}

Result<std::optional<std::string>> find_kg_entity(Connection& db, ColumnCipher const& cipher, std::string_view query)
{
    std::string const& vault = cipher.vault().text();
    auto found = TRY(db.first<std::string>(
        "SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND entity_id = ?2", vault, query));
    if (!found)
        found = TRY(
            db.first<std::string>("SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND canonical_name_hmac = ?2",
                vault, cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, query)));
    std::string const wanted = text::ascii_lower(text::trim(query));
    if (found || wanted.empty())
        return found;
    size_t shortest = SIZE_MAX;
    TRY(db.each(
        "SELECT entity_id, canonical_name FROM kg_entities WHERE vault_id = ?1",
        [&](Row const& row) -> Result<void> {
            std::string const name = text::ascii_lower(TRY(cipher.open(row.text(0), row.text(1))));
            if (name.size() < shortest && text::contains(name, wanted)) {
                shortest = name.size();
                found = row.text(0);
            }
            return {};
        },
        vault));
    return found;
}

} // namespace vembra::storage
