#pragma once

#include "base/result.h"
#include "records/graph.h"

#include <span>

namespace vembra::storage {
class ColumnCipher;
class Connection;
class Storage;
} // namespace vembra::storage

namespace vembra::graph {

// Writes an entity, or changes the stored one that has its name and type. Gives the row's number.
Result<int64_t> upsert_kg_entity(storage::Connection&, storage::ColumnCipher const&, records::KgEntity);
// Writes entities in their vaults, each vault's whole or not at all, in the order of the vaults' texts.
Result<void> upsert_kg_entities(storage::Storage&, std::span<records::KgEntity const>);

} // namespace vembra::graph
