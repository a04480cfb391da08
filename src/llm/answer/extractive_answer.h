#pragma once

#include "base/time.h"
#include "rag/query/answer_constraints.h"
#include "rag/query/task_classifier.h"
#include "rag/result.h"
#include "records/chat.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vembra::llm {

struct ExtractiveQuestion {
    std::string_view question; // with its directives
    std::span<records::ChatCitation const> citations; // in the order found
    std::string_view diagnostic; // why a search came back empty or found only a part, when that is known
    std::optional<rag::TaskClassification> classification;
    rag::ConversationConstraints constraints;
    // How far the citations answer, as it was judged when they were found, and what to offer when they don't.
    rag::CragEvaluation const* evidence = nullptr;
    std::span<std::string const> related = {};
    std::span<storage::QuestionWord const> words = {}; // with what they weigh; without them all weigh the same
};

// The answer that needs no language model: fixed texts and quotes from the passages, as Markdown.
std::string compose_extractive_answer(ExtractiveQuestion const&, int64_t now_ms, TimeZone const& zone);

} // namespace vembra::llm
