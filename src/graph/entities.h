#pragma once

#include "base/result.h"
#include "records/graph.h"

#include <span>

namespace vembra::storage {
class Storage;
}

namespace vembra::graph {

// Writes entities in their vaults, each vault's whole or not at all, in the order of the vaults' texts. One that has
// the name and the type of a stored entity is taken for that.
Result<void> upsert_kg_entities(storage::Storage&, std::span<records::KgEntity const>);

} // namespace vembra::graph
