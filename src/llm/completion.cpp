#include "base/log.h"
#include "base/text.h"
#include "llm/answer/grounding.h"
#include "llm/answer_turn.h"
#include "storage/databases/full_disk.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
// The numbers of "[1, 9, 2]" that point to passages; nothing when this is no marker.
struct Marker {
    size_t length = 0;
    std::vector<size_t> numbers;
};

Marker marker_at(std::string_view text, size_t passage_count)
{
    size_t const end = text.find(']');
    std::string_view const inner = end == text.npos ? std::string_view() : text::trim(text.substr(1, end - 1));
    bool const is_marker = !inner.empty() && inner.find_first_not_of("0123456789, \t\r\n") == inner.npos;
    if (!is_marker)
        return {};
    Marker marker {.length = end + 1};
    for (std::string_view const piece : text::split(inner, ",")) {
        auto const number = text::number<size_t>(text::trim(piece));
        if (number && *number >= 1 && *number <= passage_count)
            marker.numbers.push_back(*number);
    }
    return marker;
}

// Whole stretches of code, fenced or inline.
size_t code_length(std::string_view text)
{
    size_t const ticks = std::min(text.find_first_not_of('`'), text.size());
    if (ticks == 0)
        return 0;
    size_t const end = text.find(text.substr(0, ticks), ticks);
    if (end != text.npos)
        return end + ticks;
    return ticks >= 3 ? text.size() : ticks; // a fence that nobody closed
}
} // namespace

std::string normalize_citation_markers(std::string_view answer, size_t passage_count)
{
    std::string result;
    for (size_t at = 0; at < answer.size();) {
        if (size_t const code = code_length(answer.substr(at))) {
            result += answer.substr(at, code);
            at += code;
            continue;
        }
        char32_t const before = at > 0 ? text::character_before(answer, at).value : U' ';
        bool const is_index = text::is_letter_or_number(before) || before == U')' || before == U']' || before == U'_';
        Marker const marker = answer[at] == '[' && !is_index ? marker_at(answer.substr(at), passage_count) : Marker();
        if (marker.length == 0) {
            result += answer[at++];
            continue;
        }
        at += marker.length;
        bool const is_before_punctuation =
            at < answer.size() && std::string_view("!,.:;?").find(answer[at]) != std::string_view::npos;
        if (!marker.numbers.empty())
            result += fmt::format("[{}]", fmt::join(marker.numbers, ", "));
        else if (is_before_punctuation && result.ends_with(' '))
            result.pop_back();
    }
    return result;
}

bool is_no_evidence_answer(std::string_view answer)
{
    constexpr std::string_view SAYINGS[] = {"i could not find", "i couldn't find", "i did not find", "i didn't find",
        "no relevant evidence", "no matching", "no direct citations", "there is no information", "there is no mention",
        "do not contain", "does not contain", "don't contain", "doesn't contain", "do not mention", "does not mention",
        "no record of", "nothing in your vault", "not found in your", "insufficient grounded evidence",
        "i don't have any information", "i do not have any information"};
    constexpr size_t LOOKED_AT = 400; // an answer that says more found something
    return !has_citation_marker(answer) && text::char_len(answer) <= LOOKED_AT
        && text::contains_any(text::lower(answer), SAYINGS);
}

Result<records::ChatMessage> complete_answer(AnswerTurn& turn)
{
    records::ChatRetrievalStats& stats = turn.stats;
    stats.llm_total_ms = turn.elapsed_ms();
    stats.llm_first_token_ms = turn.first_token_ms.value_or(stats.llm_total_ms);
    if (turn.is_written_by_model) { // what documents say in brackets is theirs
        turn.answer = normalize_citation_markers(turn.answer, turn.passages.size());
        Grounding const grounding = measure_grounding(turn.answer, turn.passages, turn.engine.embed_text());
        stats.confidence_percent = grounding.confidence_percent;
        stats.grounded_claims = grounding.grounded_claims;
        stats.total_claims = grounding.total_claims;
    }
    stats.tokens_generated = text::words(turn.answer).size();
    if (turn.is_written_by_model && is_no_evidence_answer(turn.answer)) {
        turn.events.retrieval_complete({}, stats.retrieval_duration_ms);
        turn.passages.clear();
        stats.passages_selected = 0;
    }

    records::ChatMessage message {
        .id = turn.message_id,
        .thread_id = turn.request.thread_id,
        .vault_id = turn.request.vault.vault_id,
        .role = "assistant",
        .content = turn.answer,
        .citations = turn.passages,
        .retrieval_stats = stats,
        .created_at_ms = turn.engine.clock.now_ms(),
    };
    auto const stored = message.thread_id.empty() ? Result<void>() : store_chat_message(turn.engine.storage, message);
    if (!stored) {
        std::string const& cause = stored.error().message;
        log::error("vembra_core::llm", "Failed to persist assistant chat message '{}' for thread '{}': {}", message.id,
            message.thread_id, cause);
        if (!storage::takes_no_more(stored.error().code)) {
            turn.events.error("Chat history persistence failed: " + cause);
            return fail(stored.error().prefixed("Failed to persist assistant chat response: "));
        }
    }
    turn.events.complete(message.content, stats.tokens_generated, stats.llm_total_ms, &stats);
    return message;
}

} // namespace vembra::llm
