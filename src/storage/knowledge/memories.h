#pragma once

#include "records/knowledge.h"
#include "storage/storage.h"

#include <span>

// What was learned from the user's material: facts, and what is done again and again.
namespace vembra::storage {

using records::ProceduralMemoryRecord;
using records::SemanticFactRecord;

Result<void> upsert_semantic_facts(Connection&, ColumnCipher const&, std::span<SemanticFactRecord const>);

// Two playbooks with the same trigger are one: the newer stays. Gives how many were stored.
Result<size_t> upsert_procedural_memories(Connection&, ColumnCipher const&, std::span<ProceduralMemoryRecord const>);

// Those that mention the most of a question's words, given in lower case; at least 1 and at most 50. Without a moment
// only facts that still hold are looked at, with one those that held then.
Result<std::vector<SemanticFactRecord>> load_semantic_facts(Connection&, ColumnCipher const&,
    std::optional<int64_t> moment_ms, std::vector<std::string> const& words, size_t wanted);
Result<std::vector<ProceduralMemoryRecord>> load_procedural_memories(
    Connection&, ColumnCipher const&, std::vector<std::string> const& words, size_t wanted);

} // namespace vembra::storage
