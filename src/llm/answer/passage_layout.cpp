#include "llm/answer/passage_layout.h"

#include "base/text.h"
#include "llm/answer/clean_sentences.h"
#include "llm/answer/passage_text.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

namespace vembra::llm {

namespace {
using Lines = std::vector<std::string_view>;

bool is_short(std::string_view line)
{
    return line.size() < 50;
}

bool begins_small(std::string_view line)
{
    return !line.empty() && text::is_lower(text::character_at(line, 0).value);
}

// Prose is cut where the page was full, so that most of its lines begin in the middle of a sentence.
bool goes_on(std::string_view line, std::string_view next)
{
    return !is_short(line) && begins_small(text::trim(next));
}

bool is_prose(Lines const& lines)
{
    size_t wrapped = 0;
    for (size_t i = 0; i + 1 < lines.size(); ++i)
        wrapped += goes_on(lines[i], lines[i + 1]);
    return 3 * wrapped >= lines.size() - 1;
}

// Quick notes begin every line with a small letter, so that it says nothing about the line before.
bool are_notes(Lines const& lines)
{
    size_t unfinished = 0;
    for (size_t i = 0; i + 1 < lines.size(); ++i)
        unfinished += is_short(lines[i]) && !lines[i].ends_with(',') && begins_small(lines[i + 1]);
    return unfinished > 0 && 2 * std::ranges::count_if(lines, is_short) > ptrdiff_t(lines.size());
}

// Paragraphs have no empty lines between them. Where the next word would have had room, the line ended on purpose.
bool was_full(std::string_view line, std::string_view next, size_t width)
{
    return 10 * (line.size() + 1 + text::next_word(next).size()) > 9 * width;
}

// Between two empty lines.
void add_block(Lines const& lines, std::vector<std::string>& result)
{
    if (lines.empty())
        return;
    bool const keeps_lines = are_notes(lines);
    bool const is_wrapped = is_prose(lines);
    size_t const width = std::ranges::max(lines, {}, &std::string_view::size).size();
    result.emplace_back(text::trim_end(lines[0]));
    for (size_t i = 1; i < lines.size(); ++i) {
        std::string_view const before = lines[i - 1];
        if (!keeps_lines && (goes_on(before, lines[i]) || (is_wrapped && was_full(before, lines[i], width))))
            (result.back() += ' ') += text::trim(lines[i]);
        else
            result.emplace_back(text::trim_end(lines[i]));
    }
}

std::vector<std::string> laid_out_lines(std::string_view snippet)
{
    std::vector<std::string> result;
    std::string const text = bold_in_markdown(strip_document_header(snippet));
    Lines block;
    for (std::string_view line : text::lines(text)) {
        bool const is_heading = line.starts_with('#');
        if (!is_heading && !text::trim(line).empty() && !line.starts_with("```")) {
            block.push_back(line);
            continue;
        }
        add_block(std::exchange(block, {}), result);
        if (is_heading)
            result.emplace_back(fmt::format("**{}**", text::trim(text::trim_start_chars(line, "#"))));
    }
    add_block(block, result);
    for (std::string& line : result)
        line = text::contains(line, '|') || line.starts_with(' ') ? line : one_line(line);
    return result;
}
} // namespace

std::string passage_quote(std::string_view snippet, size_t most_characters)
{
    constexpr size_t SHORTEST_REST = 60; // of a line that is cut
    std::string quote;
    for (std::string const& line : laid_out_lines(snippet)) {
        size_t const left = most_characters - std::min(text::char_len(quote), most_characters);
        bool const is_last = text::char_len(line) > left;
        if (left == 0 || (is_last && left < SHORTEST_REST && !quote.empty()))
            break;
        quote += (quote.empty() ? "" : "\n") + truncate_at_sentence(line, left);
        if (is_last)
            break;
    }
    return quote;
}

std::vector<std::string> sentences_with_layout(std::string_view snippet)
{
    std::vector<std::string> sentences;
    for (std::string const& line : laid_out_lines(snippet)) {
        size_t begin = 0;
        for (size_t at = 0; (at = line.find_first_of(".!?", at)) != line.npos; ++at) {
            bool const is_last = at + 1 == line.size();
            std::string_view const sentence = text::trim(std::string_view(line).substr(begin, at + 1 - begin));
            if (is_last || (line[at + 1] == ' ' && ends_sentence(sentence))) {
                sentences.emplace_back(sentence);
                begin = at + 1;
            }
        }
        if (std::string_view const rest = text::trim(std::string_view(line).substr(begin)); !rest.empty())
            sentences.emplace_back(rest);
    }
    return sentences;
}

} // namespace vembra::llm
