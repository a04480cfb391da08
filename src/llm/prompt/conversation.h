#pragma once

#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::llm {

// What one side said.
struct ChatTurn {
    std::string role; // "user" or "assistant"
    std::string content;

    bool operator==(ChatTurn const&) const = default;
};

// As models want a conversation: it begins with the user, nobody speaks twice in a row, and nothing is empty.
std::vector<ChatTurn> normalize_chat_history(std::vector<ChatTurn> const&);

size_t estimate_history_tokens(std::span<ChatTurn const>);

struct HistoryRoom {
    size_t context_size; // of the model
    size_t passage_tokens; // what the passages take of it
    bool is_local; // a model on this machine, which has little room
};

// The question with as much of what was said before it as there is room for, the latest first. Replies that only said
// that nothing was found are told in short, or the model repeats them.
std::vector<ChatTurn> select_history_turns(
    std::span<records::ChatMessage const> history, std::string_view question, HistoryRoom const&);

} // namespace vembra::llm
