#include "llm/prompt/conversation.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/answer/shown_answer.h"
#include "llm/prompt/token_estimate.h"

#include <algorithm>
#include <optional>
#include <ranges>

namespace vembra::llm {

std::vector<ChatTurn> normalize_chat_history(std::vector<ChatTurn> const& turns)
{
    std::vector<ChatTurn> result;
    for (ChatTurn const& turn : turns) {
        std::string const role = text::lower(text::trim(turn.role));
        std::string_view const content = text::trim(turn.content);
        if (content.empty() || !is_one_of(role, {"user", "assistant"}) || (result.empty() && role == "assistant"))
            continue;
        if (result.empty() || result.back().role != role)
            result.push_back({role, std::string(content)});
        else if (role != "user" || result.back().content != content)
            result.back().content.append("\n\n").append(content);
    }
    return result;
}

size_t estimate_history_tokens(std::span<ChatTurn const> turns)
{
    constexpr size_t FOR_EACH_TURN = 6;
    size_t tokens = 0;
    for (ChatTurn const& turn : turns)
        tokens += estimate_tokens(turn.content) + FOR_EACH_TURN;
    return tokens;
}

namespace {
struct Limits {
    size_t tokens;
    size_t turns;
    std::optional<size_t> turn_tokens;
};

Limits limits_of(HistoryRoom const& room)
{
    size_t const context = room.context_size;
    if (!room.is_local)
        return room.passage_tokens <= 2000 ? Limits {2000, 10, {}} : Limits {1000, 4, {}};
    Limits limits = room.passage_tokens <= 1200
        ? Limits {std::min<size_t>(1200, context > 1027 ? context / 4 : 256), 8, {}}
        : Limits {std::min<size_t>(700, std::max<size_t>(192, context / 6)), 4, {}};
    limits.turn_tokens = limits.tokens > 257 ? limits.tokens / 2 : 128;
    return limits;
}

std::string without_empty_reply(std::string const& role, std::string content)
{
    bool const is_empty = role == "assistant" && says_that_nothing_was_found(content);
    return is_empty ? "[Prior query had no matching vault records.]" : content;
}
} // namespace

std::vector<ChatTurn> select_history_turns(
    std::span<records::ChatMessage const> history, std::string_view question, HistoryRoom const& room)
{
    constexpr size_t FOR_EACH_TURN = 4;
    if (!history.empty() && history.back().role == "user" && history.back().content == question)
        history = history.first(history.size() - 1);

    Limits const limits = limits_of(room);
    std::vector<ChatTurn> turns;
    size_t used = 0;
    for (records::ChatMessage const& message : std::views::reverse(history)) {
        if (turns.size() >= limits.turns)
            break;
        std::string content = message.content;
        if (limits.turn_tokens && estimate_tokens(content) > *limits.turn_tokens)
            content = truncate_snippet(content, 2 * *limits.turn_tokens);
        used += estimate_tokens(content) + FOR_EACH_TURN;
        if (used > limits.tokens && !turns.empty())
            break;
        turns.push_back({message.role, without_empty_reply(message.role, std::move(content))});
    }
    std::ranges::reverse(turns);
    turns.push_back({"user", std::string(question)});
    return normalize_chat_history(turns);
}

} // namespace vembra::llm
