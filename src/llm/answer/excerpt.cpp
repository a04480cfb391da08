#include "llm/answer/excerpt.h"

#include "base/text.h"
#include "llm/answer/passage_text.h"
#include "rag/query/phrases.h"
#include "rules/text_repair.h"

#include <algorithm>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view BODY_MARKERS[] = {"INTRODUCTION ", "Abstract ", "Abstract: ", "**Executive Summary:** "};
constexpr size_t LONGEST_FRONT_MATTER = 260;
constexpr size_t SHORTEST_BODY = 60;

bool is_list_item(std::string_view line)
{
    constexpr std::string_view BULLETS[] = {"- ", "* ", "+ ", "\u2022 "};
    size_t const number = line.find_first_not_of("0123456789");
    return rag::starts_with_any(line, BULLETS)
        || (number != 0 && number <= 2 && (line.substr(number, 2) == ". " || line.substr(number, 2) == ") "));
}

bool is_row(std::string_view line)
{
    return line.starts_with('|');
}

bool is_heading(std::string_view paragraph)
{
    return paragraph.size() > 4 && paragraph.starts_with("**") && paragraph.ends_with("**");
}

std::string_view between(std::string_view paragraph, std::string_view next)
{
    bool const is_cut =
        !text::contains(".!?:|*", paragraph.back()) && text::is_lower(text::character_at(next, 0).value);
    if (is_list_item(next) || is_row(next))
        return is_heading(paragraph) || (is_list_item(paragraph) && is_list_item(next)) ? "\n" : "\n\n";
    return is_cut || is_heading(paragraph) ? " " : "\n\n";
}

// Lines that a paragraph was wrapped to are joined again, and those of lists and tables stay.
std::string lay_out(std::string_view snippet)
{
    std::string parted;
    bool is_in_table = false;
    for (std::string_view line : text::lines(snippet)) {
        line = text::trim(line);
        parted += is_list_item(line) || is_row(line) != is_in_table ? "\n\n" : "\n";
        parted += line;
        is_in_table = is_row(line);
    }
    std::string const mended = rules::reflow_paragraphs(parted, rules::Blanks::Known);
    std::string text;
    std::string_view last;
    for (std::string_view paragraph : text::split(mended, "\n\n")) {
        if (!last.empty())
            text += between(last, paragraph);
        text += paragraph;
        last = paragraph;
    }
    return text;
}

std::string_view skip_front_matter(std::string_view text)
{
    for (std::string_view marker : BODY_MARKERS) {
        size_t const at = text.find(marker);
        if (at == text.npos || at == 0 || at > LONGEST_FRONT_MATTER)
            continue;
        if (std::string_view const body = text::trim(text.substr(at)); body.size() >= SHORTEST_BODY)
            return body;
    }
    return text;
}

// Behind a full stop a sentence ends only where a blank follows: "gc.auto" goes on.
bool ends_at(std::string_view text, size_t at)
{
    return text[at] == '\n'
        || (text::contains(".!?", text[at]) && (at + 1 == text.size() || text::is_ascii_space(text[at + 1])));
}

std::vector<size_t> beginnings_in(std::string_view text, Layout layout)
{
    std::vector<size_t> beginnings {0};
    for (size_t at = 0; at + 1 < text.size(); ++at) {
        size_t const next = text[at] == '\n' ? at + 1 : at + 2;
        if ((layout == Layout::Prose ? ends_at(text, at) : text[at] == '\n') && next < text.size()
            && text[next] != '\n')
            beginnings.push_back(next);
    }
    return beginnings;
}

std::string_view first_lines(std::string_view text, size_t count)
{
    size_t end = 0;
    for (; count > 0 && end < text.size(); --count)
        end = std::min(text.find('\n', end), text.size() - 1) + 1;
    return text.substr(0, end);
}

std::string whole_lines(std::string_view text, size_t most_characters)
{
    std::string_view const head = text::first_chars(text, most_characters);
    bool const is_cut = head.size() < text.size() || text.ends_with("...");
    size_t const end = is_cut ? head.rfind('\n') : head.size();
    return std::string(text::trim_end(head.substr(0, end)));
}

// The names of the columns, for rows that begin further down.
std::string_view head_of_table(std::string_view text, size_t begin, Layout layout)
{
    if (layout == Layout::Rows)
        return begin == 0 ? "" : text.substr(0, text.find('\n') + 1);
    if (!is_row(text.substr(begin)))
        return {};
    size_t top = begin;
    for (size_t above = begin; above > 1 && is_row(text.substr(above)); above = text.rfind('\n', above - 2) + 1)
        top = above;
    size_t const below = text.find('\n', text.find('\n', top) + 1) + 1;
    return below <= begin ? text.substr(top, below - top) : "";
}

std::string most_wanted_part(std::string_view text, size_t most_characters, WantedWords const& wanted, Layout layout)
{
    size_t const most_lines = layout == Layout::Prose ? 16 : 30;
    auto const cut = [&](std::string_view from) {
        from = first_lines(from, most_lines);
        return layout == Layout::Prose ? truncate_at_sentence(from, most_characters)
                                       : whole_lines(from, most_characters);
    };
    std::vector<std::string> best; // parts that speak of it equally
    double most = -1;
    for (size_t const begin : beginnings_in(text, layout)) {
        std::string part = std::string(head_of_table(text, begin, layout)) + cut(text.substr(begin));
        double const share = wanted.in(part).share;
        if (share < most)
            continue;
        if (share > most)
            best.clear();
        most = share;
        best.push_back(std::move(part));
    }
    // Passages are cut at a length, so many begin within a sentence.
    bool const is_cut = layout == Layout::Prose && text::is_lower(text::character_at(text, 0).value);
    if (text::char_len(text) <= most_characters && first_lines(text, most_lines).size() == text.size())
        return best[is_cut && best.size() > 1 ? 1 : 0];
    return best[best.size() / 4]; // with a little of what stands before
}
} // namespace

std::string truncate_at_sentence(std::string_view text, size_t most_characters)
{
    text = text::trim(text);
    std::string_view const head = text::first_chars(text, most_characters);
    if (head.size() == text.size())
        return std::string(text);
    for (size_t at = head.size(); at > head.size() * 2 / 3; --at) {
        if (ends_at(text, at - 1))
            return std::string(text::trim(head.substr(0, at)));
    }
    size_t const blank = head.find_last_of(" \t\r\n");
    size_t const cut = blank == head.npos || blank <= head.size() / 3 ? head.size() : blank;
    return std::string(text::trim_end(head.substr(0, cut))) + "...";
}

Layout layout_of(ChatCitation const& citation)
{
    std::string_view const place = heading_of(citation);
    return place.starts_with("Lines ") ? Layout::Code : place.starts_with("Rows ") ? Layout::Rows : Layout::Prose;
}

std::string passage_excerpt(ChatCitation const& citation, size_t most_characters, WantedWords const& wanted)
{
    Layout const layout = layout_of(citation);
    if (layout != Layout::Prose)
        return most_wanted_part(text::trim_end(citation.snippet), most_characters, wanted, layout);
    std::string const marked =
        text::replace_all(text::replace_all(strip_document_header(citation.snippet), "<b>", "**"), "</b>", "**");
    std::string const text = lay_out(marked);
    return most_wanted_part(skip_front_matter(text), most_characters, wanted, layout);
}

} // namespace vembra::llm
