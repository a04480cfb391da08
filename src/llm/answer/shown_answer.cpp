#include "llm/answer/shown_answer.h"

#include "base/pattern.h"
#include "base/text.h"
#include "llm/answer/places.h"
#include "records/record.h"

#include <algorithm>

namespace vembra::llm {

namespace {
constexpr std::string_view NOTHING[] = {"### 💡 General Assistant", "### 💡 Local Neural Engine",
    "### 🔍 No Relevant Evidence", "### ⚠️ Scoped Retrieval Returned 0 Results",
    "I could not find sufficiently grounded evidence", "I could not find an exact high-confidence match",
    "Blocked by Vembra Security & DLP Guardrails"};
constexpr std::string_view WHERE_MODELS_ARE = "Settings → AI";

std::string without_remarks(std::string_view answer)
{
    static Pattern const HINT(R"((?m)^\*(?:Answers come in whole sentences once|Permanently stored in) .*\*$)");
    static Pattern const PICTOGRAPH(R"((?m)^(#+ |\*\*)\p{So}\x{FE0F}? )");
    return PICTOGRAPH.replace_all(
        HINT.replace_all(answer, ""), [](Pattern::Match const& match) { return std::string(match[1]); });
}

// What couldn't be read, before the passages.
std::string warning_in(std::string_view answer)
{
    static Pattern const WARNING(R"(^> \[!WARNING\] (.*)\n)");
    auto const warning = WARNING.find(answer);
    return warning ? std::string((*warning)[1]) : "";
}
} // namespace

records::EnumTexts const& texts_of(AnswerLayout)
{
    static records::EnumTexts const texts {.names = {"text", "places", "times", "nothing"}};
    return texts;
}

records::RecordTable const& Quote::record()
{
    static records::RecordTable const table(
        "Quote", "", {records::field(&Quote::citation_index, "citation_index"), records::field(&Quote::text, "text")});
    return table;
}

records::RecordTable const& ShownAnswer::record()
{
    static records::RecordTable const table("ShownAnswer", "",
        {records::field(&ShownAnswer::layout, "layout"), records::field(&ShownAnswer::text, "text"),
            records::field(&ShownAnswer::quotes, "quotes"), records::field(&ShownAnswer::lacks_model, "lacks_model")});
    return table;
}

bool says_that_nothing_was_found(std::string_view reply)
{
    return text::starts_with_any(reply, NOTHING);
}

std::vector<Quote> quote_places(std::string_view question, std::span<records::ChatCitation const> citations)
{
    std::vector<Quote> quotes;
    for (records::ChatCitation const& citation : citations)
        quotes.push_back({citation.citation_index, nearest_part(question, citation)});
    return quotes;
}

ShownAnswer show_answer(
    std::string_view question, std::string_view answer, std::span<records::ChatCitation const> citations)
{
    static Pattern const BANNER(R"((?m)^\[⚡ .*\]\n\n)");
    if (says_that_nothing_was_found(answer))
        return {.layout = AnswerLayout::Nothing, .lacks_model = text::contains(answer, WHERE_MODELS_ARE)};
    auto const banner = BANNER.find(answer);
    if (!banner || citations.empty())
        return {.text = without_remarks(answer)};
    if (citations[0].source_kind == "VaultAnalytics") // counted, and not found
        return {.text = citations[0].snippet};
    bool const has_texts = std::ranges::any_of(citations, has_text);
    return {.layout = has_texts ? AnswerLayout::Places : AnswerLayout::Times,
        .text = warning_in(answer.substr(banner->end(answer))),
        .quotes = quote_places(question, citations)};
}

} // namespace vembra::llm
