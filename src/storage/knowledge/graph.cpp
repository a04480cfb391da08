#include "storage/knowledge/graph.h"

#include "base/text.h"
#include "crypto/labels.h"
#include "storage/databases/record_rows.h"

#include <unordered_set>

namespace vembra::storage {

Result<KgGraphData> load_kg_graph(Connection& db, ColumnCipher const& cipher, int64_t moment_ms)
{
    std::string const& vault = cipher.vault().text();
    KgGraphData graph;
    graph.entities = TRY(load<KgEntity>(db, &cipher, "WHERE vault_id = ?1 AND created_at_ms <= ?2", vault, moment_ms));
    graph.relations = TRY(load<KgRelation>(db, nullptr,
        "WHERE vault_id = ?1 AND valid_from <= ?2 AND (valid_to IS NULL OR valid_to > ?2)", vault, moment_ms));
    return graph;
}

Result<KgGraphStats> kg_graph_stats(Connection& db, VaultId const& vault, int64_t moment_ms)
{
    KgGraphStats stats;
    TRY(db.each(
        "SELECT COUNT(*), COALESCE(MAX(updated_at_ms), 0) FROM kg_entities WHERE vault_id = ?1 AND created_at_ms <= ?2",
        [&](Row const& row) {
            stats.entity_count = row.integer(0);
            stats.entity_max_updated_at_ms = row.integer(1);
        },
        vault.text(), moment_ms));
    TRY(db.each(
        "SELECT COUNT(*), COALESCE(MAX(valid_from), 0) FROM kg_relations "
        "WHERE vault_id = ?1 AND valid_from <= ?2 AND (valid_to IS NULL OR valid_to > ?2)",
        [&](Row const& row) {
            stats.relation_count = row.integer(0);
            stats.relation_max_valid_from = row.integer(1);
        },
        vault.text(), moment_ms));
    stats.closed_relation_count = TRY(db.one<int64_t>(
        "SELECT COUNT(*) FROM kg_relations WHERE vault_id = ?1 AND valid_to IS NOT NULL", vault.text()));
    return stats;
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
    KnowledgeGraphSubgraph graph {.query_node = std::string(entity_id), .hop_count = depth};
    std::vector<std::string> found {graph.query_node}; // the last step's stand at its end
    std::unordered_set<std::string> visited {graph.query_node};
    std::unordered_set<std::string> walked;
    size_t next = 0;
    for (uint64_t step = 0; step < std::min(depth, MOST_STEPS) && found.size() < most_entities; ++step) {
        for (size_t const end = found.size(); next < end; ++next) {
            std::string const from = found[next];
            for (KgRelation& relation : TRY(load<KgRelation>(db, nullptr,
                     "WHERE vault_id = ?1 AND (source_id = ?2 OR target_id = ?2) AND valid_to IS NULL",
                     cipher.vault().text(), from))) {
                if (!walked.insert(relation.relation_id).second)
                    continue;
                std::string const& other = relation.source_id == from ? relation.target_id : relation.source_id;
                if (found.size() < most_entities && visited.insert(other).second)
                    found.push_back(other);
                graph.relations.push_back(std::move(relation));
            }
        }
    }
    for (std::string const& id : found) {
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
