#pragma once

#include "rag/query/scope_parser.h"

#include <cstdint>
#include <string_view>

namespace vembra::rag {

// Whether an answer has to stay within the vault, may reason beyond it, or needs no vault at all.
enum class GroundingMode : uint8_t { VaultGrounded, HybridVaultReasoning, GeneralAssistant };
std::string_view name_of(GroundingMode); // "vault", "hybrid", "general"

GroundingMode decide_grounding_mode(std::string_view question, ScopeDirectives const& scope, bool allow_hybrid);

} // namespace vembra::rag
