#pragma once

#include "base/time.h"
#include "rag/query/scope_parser.h"
#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>

// Answers that need no language model: the passages themselves, and fixed texts where there are none.
namespace vembra::llm {

struct ExtractiveQuestion {
    std::string_view question; // with its directives
    rag::ScopeDirectives const& scope; // what was understood of them
    std::span<records::ChatCitation const> citations; // in the order found
    std::string_view diagnostic = {}; // why a search came back empty or found only a part, when that is known
};

std::string compose_extractive_answer(ExtractiveQuestion const&, int64_t now_ms, TimeZone const& zone);

} // namespace vembra::llm
