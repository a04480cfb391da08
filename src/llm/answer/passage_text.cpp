#include "llm/answer/passage_text.h"

#include "base/text.h"
#include "llm/answer/clean_sentences.h"
#include "rules/text_repair.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view BODY_MARKERS[] = {"INTRODUCTION ", "Abstract ", "Abstract: ", "**Executive Summary:** "};
constexpr size_t LONGEST_FRONT_MATTER = 260;
constexpr size_t SHORTEST_BODY = 60;
constexpr std::string_view BOLD_TAGS[] = {"<b>", "</b>", "<B>", "</B>"};
constexpr std::string_view TITLE_LINE = "**Document Title:**";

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

std::vector<std::string> lowered_terms(std::span<std::string const> terms)
{
    std::vector<std::string> result;
    for (std::string const& term : terms) {
        if (std::string_view const trimmed = text::trim(term); !trimmed.empty())
            result.push_back(text::ascii_lower(trimmed));
    }
    return result;
}

bool holds_any(std::string_view text, std::vector<std::string> const& lowered_terms)
{
    return text::contains_any(text::ascii_lower(text), lowered_terms);
}

// The text without the pieces that hold a term; each piece ends with one of the terminators.
std::string keep_pieces_without(
    std::string_view text, std::vector<std::string> const& terms, std::span<std::string_view const> terminators)
{
    std::string kept;
    while (!text.empty()) {
        size_t end = text.size();
        for (std::string_view terminator : terminators) {
            if (size_t const at = text.substr(0, end).find(terminator); at != text.npos)
                end = at + terminator.size();
        }
        if (std::string_view const piece = text.substr(0, end); !holds_any(piece, terms))
            kept += piece;
        text.remove_prefix(end);
    }
    return kept;
}
} // namespace

std::string_view strip_document_header(std::string_view text)
{
    text = text::trim(text);
    size_t const end = text.starts_with("[Document:") ? text.find(']') : text.npos;
    return end == text.npos ? text : text::trim(text.substr(end + 1));
}

std::string strip_trails(std::string_view text)
{
    std::vector<std::string_view> lines = text::split(text, "\n");
    std::erase_if(lines, [](std::string_view line) { return line.starts_with("Breadcrumb: "); });
    return text::join(lines, "\n");
}

std::string one_line(std::string_view text)
{
    return text::collapse_white_space(rules::reflow_paragraphs(text, rules::Blanks::Known));
}

std::string strip_bold(std::string_view text)
{
    std::string result(text);
    for (std::string_view tag : BOLD_TAGS)
        result = text::replace_all(result, tag, "");
    return result;
}

std::string bold_in_markdown(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "<b>", "**"), "</b>", "**");
}

std::string passage_excerpt(std::string_view snippet, size_t most_characters)
{
    std::string const line = one_line(bold_in_markdown(strip_document_header(snippet)));
    return truncate_at_sentence(skip_front_matter(line), most_characters);
}

// Prose is cut where the page was full, so that most of its lines begin in the middle of a sentence.
static bool is_short(std::string_view line)
{
    return line.size() < 50;
}
static bool begins_small(std::string_view line)
{
    return !line.empty() && text::is_lower(text::character_at(line, 0).value);
}
static bool goes_on(std::string_view line, std::string_view next)
{
    return !is_short(line) && begins_small(next);
}

// Quick notes begin every line with a small letter, so that it says nothing about the line before.
static bool are_notes(std::vector<std::string_view> const& lines)
{
    size_t unfinished = 0;
    for (size_t i = 0; i + 1 < lines.size(); ++i)
        unfinished += is_short(lines[i]) && !lines[i].ends_with(',') && begins_small(lines[i + 1]);
    return unfinished > 0 && 2 * std::ranges::count_if(lines, is_short) > ptrdiff_t(lines.size());
}

static bool is_prose(std::vector<std::string_view> const& lines)
{
    size_t wrapped = 0;
    for (size_t i = 0; i + 1 < lines.size(); ++i)
        wrapped += goes_on(lines[i], lines[i + 1]);
    return 3 * wrapped >= lines.size() - 1;
}

// Paragraphs have no empty lines between them. Where the next word would have had room, the line ended on purpose.
static bool was_full(std::string_view line, std::string_view next, size_t width)
{
    return 10 * (line.size() + 1 + text::next_word(next).size()) > 9 * width;
}

static std::vector<std::string> laid_out_lines(std::string_view snippet)
{
    std::vector<std::string> result;
    std::string const text = bold_in_markdown(strip_document_header(snippet));
    std::vector<std::string_view> lines; // of one paragraph
    auto const finish = [&] {
        bool const joins_some = !are_notes(lines);
        bool const joins_all = joins_some && lines.size() > 1 && is_prose(lines);
        size_t width = 0;
        for (std::string_view line : lines)
            width = std::max(width, line.size());
        for (size_t i = 0; i < lines.size(); ++i) {
            if (i > 0
                && ((joins_all && was_full(lines[i - 1], lines[i], width))
                    || (joins_some && goes_on(lines[i - 1], text::trim(lines[i])))))
                (result.back() += ' ') += text::trim(lines[i]);
            else
                result.emplace_back(text::trim_end(lines[i]));
        }
        lines.clear();
    };
    for (std::string_view line : text::lines(text)) {
        bool const is_heading = line.starts_with('#');
        if (is_heading || text::trim(line).empty() || line.starts_with("```"))
            finish();
        if (is_heading)
            result.emplace_back(fmt::format("**{}**", text::trim(text::trim_start_chars(line, "#"))));
        else if (!text::trim(line).empty() && !line.starts_with("```"))
            lines.push_back(line);
    }
    finish();
    for (std::string& line : result)
        line = text::contains(line, '|') || line.starts_with(' ') ? line : one_line(line);
    return result;
}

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

std::string truncate_at_sentence(std::string_view text, size_t most_characters)
{
    text = text::trim(text);
    std::string_view const head = text::first_chars(text, most_characters);
    if (head.size() == text.size())
        return std::string(text);
    for (size_t end = head.size(); end > head.size() * 2 / 3; --end) {
        if (text::contains(".!?", head[end - 1]) && (end == head.size() || head[end] == ' '))
            return std::string(text::trim(head.substr(0, end)));
    }
    size_t cut = head.size();
    for (size_t at = head.size(); at > 0;) {
        text::Character const c = text::character_before(head, at);
        at = c.at;
        if (text::is_white_space(c.value)) {
            cut = at > head.size() / 3 ? at : cut;
            break;
        }
    }
    return std::string(text::trim_end(head.substr(0, cut))) + "...";
}

std::string remove_excluded_sentences(std::string_view text, std::span<std::string const> excluded)
{
    constexpr std::string_view SENTENCE_ENDS[] = {".", "!", "?", "\n", ";"};
    constexpr std::string_view PART_ENDS[] = {",", "|", "•"};
    std::vector<std::string> const terms = lowered_terms(excluded);
    if (terms.empty())
        return std::string(text);
    std::string kept = keep_pieces_without(text, terms, SENTENCE_ENDS);
    if (kept.empty())
        kept = keep_pieces_without(text, terms, PART_ENDS);
    return std::string(text::trim(kept));
}

bool mentions_any_term(std::span<std::string const> terms, std::string_view text, std::string_view second)
{
    std::vector<std::string> const lowered = lowered_terms(terms);
    return holds_any(text, lowered) || holds_any(second, lowered);
}

std::string without_separators(std::string_view name)
{
    std::string result = text::ascii_lower(name);
    std::erase_if(result, [](char c) { return text::contains(" -_.", c); });
    return result;
}

std::string document_title_of(records::ChatCitation const& citation)
{
    for (std::string_view line : text::lines(citation.snippet)) {
        line = text::trim(line);
        if (!line.starts_with(TITLE_LINE))
            continue;
        std::string const title = strip_bold(line.substr(TITLE_LINE.size()));
        if (std::string_view const plain = text::trim_chars(text::trim(title), "*_`"); !plain.empty())
            return std::string(plain);
    }
    std::string const decorated = text::replace_all(strip_bold(citation.title), " (Document Passage)", "");
    std::string title(text::trim(decorated));
    if ((!title.empty() && !title.ends_with(".pdf") && !title.ends_with(".docx"))
        || citation.file_path_or_url.find_first_of("\\/") == citation.file_path_or_url.npos)
        return title;
    std::string_view const path = text::trim_end_chars(citation.file_path_or_url, "\\/");
    return path.empty() ? citation.title : std::string(text::file_name(path));
}

} // namespace vembra::llm
