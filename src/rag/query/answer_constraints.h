#pragma once

#include "rag/query/task_classifier.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// How the user wants answers to look. It holds for a conversation: of each kind of wish the latest counts, and what is
// to be left out adds up.
struct ConversationConstraints {
    std::vector<std::string> exclusions;
    std::optional<std::string> tone;
    std::optional<std::string> length_limit;
    std::optional<AnswerFormat> output_format;

    bool operator==(ConversationConstraints const&) const = default;
};

// The question without its wishes: "the harvest in 3 bullet points" is about the harvest.
std::string without_wishes(std::string_view question);

void update_conversation_constraints(std::string_view question, ConversationConstraints&);

} // namespace vembra::rag
