#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::records {

// What a stored embedding stands for.
enum class EmbeddingTargetKind : uint8_t { FocusBlock, Session, DocumentChunk, Decision, Meeting };
std::string_view name_of(EmbeddingTargetKind); // "documentChunk"
EmbeddingTargetKind parse_embedding_target_kind(std::string_view); // Session for every unknown text

} // namespace vembra::records
