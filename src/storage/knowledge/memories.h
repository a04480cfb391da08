#pragma once

#include "records/knowledge.h"
#include "storage/storage.h"

#include <span>

// What was learned from the user's material: facts, and what is done again and again.
namespace vembra::storage {

using records::ProceduralMemoryRecord;
using records::SemanticFactRecord;

// Two playbooks with the same trigger are one: the newer stays. Gives how many were stored.
Result<size_t> upsert_procedural_memories(Connection&, ColumnCipher const&, std::span<ProceduralMemoryRecord const>);

} // namespace vembra::storage
