#include "rag/query/answer_constraints.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/phrases.h"

#include <algorithm>
#include <span>

namespace vembra::rag {

namespace {
struct Wish {
    std::string_view phrase;
    std::string_view directive;
};
constexpr Wish TONES[] = {{"non-technical", "non-technical reader (plain English, minimal jargon)"},
    {"plain english", "plain English (clear and accessible)"}, {"eli5", "simple beginner-friendly explanation"},
    {"executive", "executive summary style"}, {"for a client", "client-facing professional tone"},
    {"for my manager", "concise manager update"}, {"warmer", "warm and friendly"}, {"formal", "formal professional"},
    {"casual", "casual conversational"}};
constexpr Wish LENGTHS[] = {{"1 sentence", "1 sentence"}, {"one sentence", "1 sentence"},
    {"1 paragraph", "1 short paragraph"}, {"one paragraph", "1 short paragraph"},
    {"under 3 bullets", "at most 3 bullet points"}, {"under 5 bullets", "at most 5 bullet points"},
    {"3 bullets", "3 bullet points"}, {"5 bullets", "5 bullet points"}, {"shorter", "keep response concise"},
    {"briefly", "keep response brief"}, {"tl;dr", "short TL;DR"}};
constexpr std::string_view EXCLUSION_LEADS[] = {
    "don't include ", "do not include ", "don't mention ", "do not mention ", "without ", "exclude "};
constexpr size_t LONGEST_EXCLUSION = 64;

void take_wish(std::string_view question, std::span<Wish const> wishes, std::optional<std::string>& value)
{
    auto const wish = std::find_if(
        wishes.begin(), wishes.end(), [&](Wish const& one) { return contains_phrase_bounded(question, one.phrase); });
    if (wish != wishes.end())
        value = wish->directive;
}

void take_exclusion(std::string_view question, std::string_view lead, std::vector<std::string>& exclusions)
{
    size_t const at = text::find_ignoring_ascii_case(question, lead);
    if (at == question.npos)
        return;
    std::string_view piece = question.substr(at + lead.size());
    piece = text::trim(piece.substr(0, piece.find_first_of(".\n;,")));
    bool const known = std::any_of(exclusions.begin(), exclusions.end(),
        [&](std::string const& other) { return text::equals_ignoring_ascii_case(other, piece); });
    if (!piece.empty() && piece.size() <= LONGEST_EXCLUSION && !known)
        exclusions.emplace_back(piece);
}
} // namespace

std::string without_wishes(std::string_view question)
{
    static Pattern const WISHES(
        R"((?i),?\s*\b(?:(?:in|as|with|using|at most|give me|under)\s+)*(?:about\s+)?)"
        R"((?:(?:a|an|one|two|three|four|five|\d+|few|short|single|brief|bulleted|numbered)\s+)+)"
        R"((?:sentences?|paragraphs?|bullets?(?:\s+points?)?|words|lines|list|table|points)\b)"
        R"((?:\s+(?:on|about|of|for)\b)?|,?\s*\b(?:briefly|tl;dr|in short|in plain english)\b)");
    std::string rest = WISHES.replace_all(question, " ");
    return text::trim(rest).empty() ? std::string(question) : text::collapse_white_space(rest);
}

void update_conversation_constraints(std::string_view question, ConversationConstraints& constraints)
{
    AnswerFormat const format = detect_answer_format(question);
    if (format != AnswerFormat::Unspecified)
        constraints.output_format = format;
    take_wish(question, TONES, constraints.tone);
    take_wish(question, LENGTHS, constraints.length_limit);
    static Pattern const BULLETS(R"((?i)\b(\d+) bullet points?\b)");
    if (auto const bullets = BULLETS.find(question))
        constraints.length_limit = std::string((*bullets)[1]) + " bullet points";
    for (std::string_view lead : EXCLUSION_LEADS)
        take_exclusion(question, lead, constraints.exclusions);
}

} // namespace vembra::rag
