#include "llm/answer/passage_text.h"

#include "base/text.h"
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
