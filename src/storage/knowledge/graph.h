#pragma once

#include "records/graph.h"
#include "storage/storage.h"

// Reading the knowledge graph of one vault; graph::upsert_kg_entities() writes it.
namespace vembra::storage {

using records::KgEntity;
using records::KgRelation;

struct KgGraphData {
    std::vector<KgEntity> entities;
    std::vector<KgRelation> relations; // their ends needn't be among the entities
};
Result<KgGraphData> load_kg_graph(Connection&, ColumnCipher const&, int64_t moment_ms); // as it was then

// Equal for two moments between which nothing has changed, as far as load_kg_graph() shows it.
struct KgGraphStats {
    int64_t entity_count = 0;
    int64_t entity_max_updated_at_ms = 0;
    int64_t relation_count = 0;
    int64_t relation_max_valid_from = 0;
    int64_t closed_relation_count = 0;

    bool operator==(KgGraphStats const&) const = default;
};
Result<KgGraphStats> kg_graph_stats(Connection&, VaultId const&, int64_t moment_ms);

// What is known around an entity.
struct KnowledgeGraphSubgraph {
    std::vector<KgEntity> entities; // in the order in which they were found
    std::vector<KgRelation> relations; // that hold now
    std::string query_node;
    uint64_t hop_count = 0; // as asked for

    static records::RecordTable const& record();
};
// At most five steps are gone.
Result<KnowledgeGraphSubgraph> load_entity_neighbourhood(
    Connection&, ColumnCipher const&, std::string_view entity_id, uint64_t depth, size_t most_entities);

Result<std::vector<KgEntity>> list_kg_entities(
    Connection&, ColumnCipher const&, std::optional<std::string> const& entity_type); // the latest change first

// The entity that a text means: by identifier, by its whole name, or else by a part of it.
Result<std::optional<std::string>> find_kg_entity(Connection&, ColumnCipher const&, std::string_view query);

} // namespace vembra::storage
