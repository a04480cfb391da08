#include "llm/answer/extractive_answer.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/answer/places.h"
#include "llm/answer/replies.h"
#include "rag/query/grounding_mode.h"
#include "rag/query/intents.h"
#include "rag/query/small_talk.h"

#include <fmt/format.h>
#include <optional>

namespace vembra::llm {

namespace {
constexpr std::string_view GREETINGS[] = {"hi ", "hello ", "hey ", "good morning", "good afternoon", "good evening"};
constexpr std::string_view HELP_QUESTIONS[] = {"help", "/help", "what is this", "what is this?", "what is this app",
    "what is this app?", "what is this tool", "what is this tool?", "what are you", "what are you?"};
constexpr std::string_view HELP_PHRASES[] = {"what can you do", "who are you", "how does this work", "how do i use"};

std::optional<std::string> answer_small_talk(std::string_view question)
{
    if (rag::is_farewell_message(question))
        return replies::GOODBYE;
    if (rag::is_thanks_message(question))
        return replies::YOU_ARE_WELCOME;
    if (text::alphanumeric_runs(question).empty())
        return replies::GREETING;
    std::string const lowered = text::ascii_lower(question);
    if (rag::is_assistant_help_question(question) || is_one_of(lowered, HELP_QUESTIONS)
        || text::contains_any(lowered, HELP_PHRASES))
        return replies::HELP;
    if (rag::is_small_talk_query(question) || text::starts_with_any(lowered, GREETINGS))
        return replies::GREETING;
    return std::nullopt;
}

std::string say_that_nothing_was_found(std::string_view question, rag::ScopeDirectives const& scope, int64_t now_ms)
{
    bool const asks_for_today = scope.end_ms.value_or(now_ms) >= now_ms;
    if (rag::decide_grounding_mode(question, scope, false) == rag::GroundingMode::GeneralAssistant)
        return replies::GENERAL_QUESTION;
    if (rag::is_file_edit_query(question) && asks_for_today)
        return replies::NO_CODE_EDITS;
    if (rag::is_decision_listing_query(question))
        return replies::NO_DECISIONS;
    return fmt::format(replies::NO_EVIDENCE, question);
}
} // namespace

std::string compose_extractive_answer(ExtractiveQuestion const& asked, int64_t now_ms, TimeZone const& zone)
{
    std::string_view const diagnostic = text::trim(asked.diagnostic);
    if (!asked.citations.empty()) // what is missing may stand in the part that couldn't be read
        return (diagnostic.empty() ? "" : fmt::format("> [!WARNING] {}\n\n", diagnostic))
            + write_passages(asked.citations, zone);
    std::string_view const question = text::trim(asked.question);
    if (!diagnostic.empty())
        return fmt::format(replies::SCOPE_FOUND_NOTHING, diagnostic);
    if (asked.scope.active_window)
        return replies::ACTIVE_WINDOW_FOUND_NOTHING;
    return answer_small_talk(question).value_or(say_that_nothing_was_found(question, asked.scope, now_ms));
}

} // namespace vembra::llm
