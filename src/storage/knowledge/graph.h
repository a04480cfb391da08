#pragma once

#include "records/graph.h"
#include "storage/storage.h"

// Reading the knowledge graph of one vault; graph::upsert_kg_entities() writes it.
namespace vembra::storage {

using records::KgEntity;
using records::KgRelation;

// Those that are called so; whatever the case.
Result<std::vector<std::string>> find_kg_entities(
    Connection&, ColumnCipher const&, std::vector<std::string> const& names);

// What ties entities to others and these to theirs, as it was at a moment. What hundreds are tied to says little about
// each of them, so a part is enough there.
Result<std::vector<KgRelation>> load_kg_relations_around(
    Connection&, VaultId const&, std::vector<std::string> entities, int64_t moment_ms);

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
