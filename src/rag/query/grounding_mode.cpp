#include "rag/query/grounding_mode.h"

#include "rag/query/intents.h"
#include "rag/query/phrases.h"

namespace vembra::rag {

namespace {
constexpr std::string_view REASONING_CUES[] = {"compare", "comparison", "versus", "difference between",
    "differences between", "draft", "write a", "write an", "compose", "reply to", "email to", "standup", "prep me",
    "prepare a", "briefing", "critique", "review", "risks in", "explain how", "walk me through", "turn this into",
    "convert this", "rewrite this"};
constexpr std::string_view PERSONAL_CUES[] = {"my", "i worked", "i read", "i wrote", "i edited", "i opened", "i saw",
    "i reviewed", "i changed", "i was working", "in my vault", "my vault", "recorded", "yesterday", "today",
    "this week", "last week", "weeks ago", "last month", "our repo", "our codebase", "this repo", "this project",
    "this contract", "this email", "this transcript", "this invoice", "this pdf", "this file", "this doc",
    "this document", "this paper", "which document", "which documents", "which file", "which files", "that function i",
    "function i wrote", "where did i leave off"};

bool asks_for_vault(std::string_view question, ScopeDirectives const& scope)
{
    return scope.is_given() || is_current_document_query(question) || is_file_edit_query(question)
        || is_decision_listing_query(question) || is_architecture_query(question) || is_cross_source_query(question)
        || contains_any_phrase_bounded(question, PERSONAL_CUES);
}
} // namespace

std::string_view name_of(GroundingMode mode)
{
    constexpr std::string_view NAMES[] = {"vault", "hybrid", "general"};
    return NAMES[size_t(mode)];
}

GroundingMode decide_grounding_mode(std::string_view question, ScopeDirectives const& scope, bool allow_hybrid)
{
    if (!asks_for_vault(question, scope))
        return allow_hybrid ? GroundingMode::HybridVaultReasoning : GroundingMode::GeneralAssistant;
    bool const wants_reasoning = says_versus(question) || contains_any_phrase_bounded(question, REASONING_CUES);
    return allow_hybrid && wants_reasoning ? GroundingMode::HybridVaultReasoning : GroundingMode::VaultGrounded;
}

} // namespace vembra::rag
