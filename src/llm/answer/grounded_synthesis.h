#pragma once

#include "llm/answer/citation_classes.h"
#include "rag/query/scope_parser.h"
#include "rag/query/task_classifier.h"
#include "storage/search/question_words.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::llm {

struct SynthesisStyle {
    rag::TaskArchetype archetype;
    rag::AnswerFormat format;
    std::vector<std::string> exclusions;
    std::optional<std::string> length_limit;
    storage::QuestionWords words;
};

// Empty when the passages don't hold what only they could tell.
// The general answer: what the passages say, laid out for the kind of question, then the activity that fits.
std::string synthesize_grounded_answer(
    std::string_view question, Citations const& citations, SynthesisStyle const&, rag::ScopeDirectives const& scope);

} // namespace vembra::llm
