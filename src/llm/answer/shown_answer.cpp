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
    return HINT.replace_all(answer, "");
}

std::string without_pictographs(std::string_view answer)
{
    static Pattern const PICTOGRAPH(R"((?m)^(#+ |\*\*)\p{So}\x{FE0F}? )");
    return PICTOGRAPH.replace_all(answer, [](Pattern::Match const& match) { return std::string(match[1]); });
}

// What couldn't be read, before the passages.
std::string warning_in(std::string_view answer)
{
    static Pattern const WARNING(R"((?m)^> \[!WARNING\] (.*)$)");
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

ShownAnswer show_answer(std::string_view answer, std::span<records::ChatCitation const> citations)
{
    if (says_that_nothing_was_found(answer))
        return {.layout = AnswerLayout::Nothing, .lacks_model = text::contains(answer, WHERE_MODELS_ARE)};
    std::string const text = without_remarks(answer);
    std::vector<std::string> const passages = read_passages(text, citations);
    if (passages.empty())
        return {.text = without_pictographs(text)};
    if (citations[0].source_kind == "VaultAnalytics") // counted, and not found
        return {.text = citations[0].snippet};
    bool const has_texts = std::ranges::any_of(citations, has_text);
    ShownAnswer shown {.layout = has_texts ? AnswerLayout::Places : AnswerLayout::Times, .text = warning_in(text)};
    for (size_t i = 0; i < passages.size(); ++i)
        shown.quotes.push_back({citations[i].citation_index, passages[i]});
    return shown;
}

} // namespace vembra::llm
