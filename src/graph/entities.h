#pragma once

#include "base/result.h"
#include "records/graph.h"
#include "records/vault_id.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class ColumnCipher;
class Connection;
class Storage;
} // namespace vembra::storage
namespace vembra::vector {
class Embedder;
}

namespace vembra::graph {

// Writes an entity, or changes the stored one that has its name and type. Gives the row's number.
Result<int64_t> upsert_kg_entity(storage::Connection&, storage::ColumnCipher const&, records::KgEntity);
// Writes entities in their vaults, each vault's whole or not at all, in the order of the vaults' texts.
Result<void> upsert_kg_entities(storage::Storage&, std::span<records::KgEntity const>);

// Titles come back, and the graph has one thing of each name and type: a later one is told apart by its day.
struct Titled {
    std::string_view entity_id;
    std::string_view entity_type;
    std::string_view title;
    int64_t at_ms = 0;
};
std::string free_entity_name(storage::Storage&, VaultId const&, Titled const&);

// A batch of things with what connects them, in one transaction. Relations whose ends aren't known are left out. Gives
// the number of relations written.
Result<size_t> write_graph(storage::Storage&, VaultId const&, std::vector<records::KgEntity>,
    std::vector<records::KgRelation>, vector::Embedder* = nullptr);

// Ends every other relation of this kind that a thing has: a project is worked on in one branch at a time.
Result<void> close_superseded_relations(storage::Storage&, records::KgRelation const& current);

} // namespace vembra::graph
