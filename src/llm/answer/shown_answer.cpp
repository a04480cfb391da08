#include "llm/answer/shown_answer.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "llm/answer/citation_classes.h"
#include "llm/answer/replies.h"
#include "rag/rank/judge.h"
#include "records/record.h"

#include <algorithm>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view NOTHING[] = {
    "### 💡 General Assistant", "### 💡 Local Neural Engine", "### 🔍 No Relevant Evidence"};
constexpr std::string_view WHERE_MODELS_ARE = "Settings → AI";

// A part of an answer that quotes sources, and what it says of each.
struct QuotingBlock {
    std::string_view heading;
    AnswerLayout layout;
    Pattern text;
};

std::span<QuotingBlock const> quoting_blocks()
{
    using enum AnswerLayout;
    static QuotingBlock const BLOCKS[] = {
        {replies::PASSAGES, Text, Pattern(R"((?s)\n\n> (.*?)(?:\n\n\*Source file:.*)?$)")},
        {replies::BRIEF, List, Pattern(R"(:\*\* (.*))")},
        {replies::COMPARISON, List, Pattern(R"(^\| .* \| (.*) \|)")},
        {replies::LOCATIONS, List, Pattern(R"(\n  `(.*)`)")},
        {replies::DECISIONS, List, Pattern(R"((?s)\*\*Details:\*\* (?:\*\*[^\n]*?\*\*: )?(.*))")},
        {replies::TIMELINE, Times, Pattern("()")},
        {replies::ANALYTICS_HEADING, Text, Pattern(R"((?s)\n\n(.*))")},
    };
    return BLOCKS;
}

std::vector<Quote> quotes_in(std::string_view block, Pattern const& text)
{
    static Pattern const ENTRY(R"((?m)^(?:\| |(?:1\. |- (?:.*? )??)?\*\*)\[(\d+)\] )");
    std::vector<Quote> quotes;
    auto const entries = ENTRY.find_all(block);
    for (size_t i = 0; i < entries.size(); ++i) {
        size_t const begin = entries[i].begin(block);
        size_t const end = i + 1 < entries.size() ? entries[i + 1].begin(block) : block.size();
        auto const said = text.find(text::trim(block.substr(begin, end - begin)));
        auto const index = text::number<uint64_t>(entries[i][1]);
        if (!index || !said)
            continue;
        std::string& quote = quotes.emplace_back(*index, text::replace_all((*said)[1], "\n> ", "\n")).text;
        quote = text::replace_all(text::replace_all(quote, "\\|", "|"), " <[REDACTED_EMAIL]>", "");
    }
    return quotes;
}

// Each begins with its heading.
std::vector<std::string_view> blocks_of(std::string_view answer)
{
    static Pattern const HEADING("(?m)^####? ");
    std::vector<std::string_view> blocks;
    size_t begin = 0;
    for (Pattern::Match const& heading : HEADING.find_all(answer)) {
        blocks.push_back(answer.substr(begin, heading.begin(answer) - begin));
        begin = heading.begin(answer);
    }
    blocks.push_back(answer.substr(begin));
    return blocks;
}

std::string without_remarks(std::string_view answer)
{
    static Pattern const HINT(R"((?m)^\*(?:Answers come in whole sentences once|Permanently stored in) .*\*$)");
    static Pattern const PICTOGRAPH(R"((?m)^(#+ |\*\*)\p{So}\x{FE0F}? )");
    std::string const text = text::replace_all(HINT.replace_all(answer, ""), "[!WARNING] ", "");
    return PICTOGRAPH.replace_all(text, [](Pattern::Match const& match) { return std::string(match[1]); });
}

bool says(std::vector<Quote> const& quotes, std::string_view text)
{
    std::string const said = text::collapse_white_space(text::trim_start_chars(text::trim(text), "> "));
    return std::ranges::any_of(
        quotes, [&](Quote const& quote) { return text::contains(text::collapse_white_space(quote.text), said); });
}
} // namespace

ChatCitation const* source_of(std::string_view sentence, std::span<ChatCitation const> citations)
{
    // It may go over several lines, and what was written about a document repeats it.
    std::string const wanted = text::collapse_white_space(sentence);
    auto const source = std::ranges::find_if(citations, [&](ChatCitation const& citation) {
        return !is_overview(citation) && text::contains(text::collapse_white_space(citation.snippet), wanted);
    });
    return wanted.empty() || source == citations.end() ? nullptr : &*source;
}

records::EnumTexts const& texts_of(AnswerLayout)
{
    static records::EnumTexts const texts {.names = {"text", "sentence", "list", "times", "nothing"}};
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

ShownAnswer show_answer(std::string_view answer, std::span<ChatCitation const> citations)
{
    static Pattern const BANNER(R"((?m)^\[⚡ .*\]\n\n)");
    auto const banner = BANNER.find(answer);
    if (banner)
        answer.remove_prefix(banner->end(answer));
    if (rag::says_that_nothing_answers(answer) || text::starts_with_any(answer, NOTHING))
        return {.layout = AnswerLayout::Nothing, .lacks_model = text::contains(answer, WHERE_MODELS_ARE)};
    if (!banner)
        return {.text = without_remarks(answer)};

    ShownAnswer shown;
    answer = answer.substr(0, answer.rfind("\n---\n*"));
    // What couldn't be read stands before the title, and in that the question, which may go over several lines.
    if (size_t const title = answer.find(replies::SYNTHESIS_HEADING); title != answer.npos) {
        shown.text = without_remarks(text::trim(answer.substr(0, title)));
        answer.remove_prefix(std::min(answer.find("\n\n####", title), answer.size()));
    }
    static Pattern const KEY_SENTENCE("(?s)#### 💡 Focused Key Excerpt\n\n> \"(.*?)\"\n(?:\n|$)");
    auto const sentence = KEY_SENTENCE.find(answer);
    if (ChatCitation const* source = sentence ? source_of((*sentence)[1], citations) : nullptr) {
        shown.layout = AnswerLayout::Sentence;
        shown.quotes = {{source->citation_index, std::string((*sentence)[1])}};
        return shown;
    }
    std::string text;
    for (std::string_view block : blocks_of(answer)) {
        auto const quoting = std::ranges::find_if(
            quoting_blocks(), [&](QuotingBlock const& one) { return block.starts_with(one.heading); });
        if (quoting != quoting_blocks().end())
            shown.quotes = quotes_in(block, quoting->text);
        if (!shown.quotes.empty()) { // what follows only says more
            shown.layout = quoting->layout;
            break;
        }
        text += block.starts_with("#### ") ? block.substr(std::min(block.find('\n'), block.size())) : block;
    }
    if (text = text::trim(without_remarks(text)); !says(shown.quotes, text))
        shown.text += (shown.text.empty() ? "" : "\n\n") + text;
    return shown;
}

} // namespace vembra::llm
