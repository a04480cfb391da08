#include "base/text.h"
#include "rag/rank/judge.h"

#include <fmt/format.h>

namespace vembra::rag {

namespace {
constexpr std::string_view REFUSAL_MARK = "[REDACTED_UNTRUSTED_DIRECTIVE]";
constexpr size_t MOST_SUGGESTIONS = 3;
constexpr char NOTHING_NEAR[] = "I could not find sufficiently grounded evidence";
constexpr char SOMETHING_NEAR[] = "I could not find an exact high-confidence match";
constexpr char BEFORE_NAMES[] = "related file(s)/project(s): ";
constexpr char BEHIND_NAMES[] = ".\n\nDid you mean one of those? ";

std::vector<std::string> backticked_suggestions(std::span<std::string const> related)
{
    std::vector<std::string> suggestions;
    for (std::string const& name : related) {
        std::string_view const trimmed = text::trim(name);
        if (!trimmed.empty() && suggestions.size() < MOST_SUGGESTIONS)
            suggestions.push_back(fmt::format("`{}`", trimmed));
    }
    return suggestions;
}

std::string listed(std::vector<std::string> const& names) // a / a and b / a, b, and c
{
    std::string result = names.front();
    for (size_t i = 1; i < names.size(); ++i)
        result += (names.size() == 2 ? " and " : i + 1 < names.size() ? ", " : ", and ") + names[i];
    return result;
}
} // namespace

std::string compose_low_evidence_reply(
    std::string_view question, CragEvaluation const& evaluation, std::span<std::string const> related)
{
    std::string const grade = fmt::format("(CRAG Verdict: `{}`, retrieval confidence: `{}%`)",
        name_of(evaluation.verdict), confidence_percent(evaluation.score));
    if (evaluation.note && text::contains(*evaluation.note, REFUSAL_MARK))
        return fmt::format("Blocked by Vembra Security & DLP Guardrails {}.\n\n{}", grade, *evaluation.note);

    std::vector<std::string> const suggestions = backticked_suggestions(related);
    if (suggestions.empty())
        return fmt::format(
            "{} in your local memory to answer \"{}\" confidently {}.\n\n"
            "**What is missing:** No high-confidence matching passages, decisions, or work actions were retrieved for "
            "this query.\n\n"
            "**Try refining your scope:**\n"
            "- Target a specific document or file: `@doc:<title>` or `@file:<path>`\n"
            "- Constrain to your project: `@workspace` or `@project:<name>`\n"
            "- Search a time window: `@today`, `@yesterday`, or `@this-week`",
            NOTHING_NEAR, text::trim(question), grade);
    return fmt::format(
        "{} for \"{}\" in your vault {}, but I found {} {}{}{}Reply with its name or use `@doc:<name>` to "
        "focus directly on it.",
        SOMETHING_NEAR, text::trim(question), grade, suggestions.size(), BEFORE_NAMES, listed(suggestions),
        BEHIND_NAMES);
}

bool says_that_nothing_answers(std::string_view reply)
{
    return reply.starts_with(NOTHING_NEAR) || reply.starts_with(SOMETHING_NEAR);
}

std::vector<std::string> offered_names(std::string_view reply)
{
    size_t const end = reply.rfind(BEHIND_NAMES);
    size_t const start = reply.substr(0, end).rfind(BEFORE_NAMES); // the question stands before them
    if (!reply.starts_with(SOMETHING_NEAR) || end == reply.npos || start == reply.npos)
        return {};
    std::vector<std::string> names;
    std::vector<std::string_view> const parts = text::split(reply.substr(start, end - start), "`");
    for (size_t i = 1; i < parts.size(); i += 2)
        names.emplace_back(parts[i]);
    return names;
}

} // namespace vembra::rag
