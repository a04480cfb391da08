#include "llm/answer/places.h"

#include "base/date_text.h"
#include "base/lists.h"
#include "base/text.h"
#include "rules/directives.h"
#include "storage/search/excerpts.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
// Without the dots of a part that was cut out of a text, and without the sentence that it cuts in two.
std::string_view whole_sentences(std::string_view part)
{
    constexpr std::string_view DOTS = "...";
    if (part.starts_with(DOTS))
        part.remove_prefix(DOTS.size());
    if (!part.ends_with(DOTS))
        return part;
    part.remove_suffix(DOTS.size());
    for (size_t end = part.size(); end > part.size() / 2; --end) {
        if (text::contains("\n.!?", part[end - 1]) && (end == part.size() || part[end - 1] == '\n' || part[end] <= ' '))
            return text::trim_end(part.substr(0, end));
    }
    return part.substr(0, part.find_last_of(" \n"));
}

// Three places are seen at once and have a page together: what the short ones leave is there for the long ones.
size_t longest_part(std::span<std::string const> texts)
{
    constexpr size_t PAGE = 2400; // characters
    constexpr size_t SEEN_AT_ONCE = 3;
    std::vector<size_t> lengths;
    for (std::string const& text : texts.first(std::min(texts.size(), SEEN_AT_ONCE)))
        lengths.push_back(text::char_len(text));
    std::ranges::sort(lengths);
    size_t left = PAGE;
    size_t share = PAGE;
    for (size_t i = 0; i < lengths.size(); ++i) {
        share = left / (lengths.size() - i);
        if (lengths[i] > share)
            break;
        left -= lengths[i];
    }
    return share;
}
} // namespace

std::string without_trails(std::string_view text)
{
    std::vector<std::string_view> lines = text::split(text, "\n");
    std::erase_if(lines, [](std::string_view line) { return line.starts_with("Breadcrumb: "); });
    return text::join(lines, "\n");
}

// The names of the columns above a part that begins within a Markdown table.
static std::string_view columns_above(std::string_view text, std::string_view part)
{
    size_t const begin = part.starts_with('|') ? text.find(part) : text.npos;
    size_t const marks = begin == text.npos || begin == 0 ? text.npos : text.rfind("\n| ---", begin - 1);
    if (marks == text.npos)
        return "";
    std::vector<std::string_view> const between = text::lines(text.substr(marks + 1, begin - marks - 1));
    if (!std::ranges::all_of(between, [](std::string_view line) { return line.starts_with('|'); }))
        return "";
    size_t const first = text.substr(0, marks).rfind('\n') + 1;
    return text.substr(first, text.find('\n', marks + 1) - first);
}

std::string under_columns(records::ChatCitation const& citation, std::string_view part)
{
    constexpr std::string_view TABLES[] = {"Csv", "Xlsx"};
    std::string_view const text = citation.snippet;
    std::string_view const columns =
        is_one_of(citation.source_kind, TABLES) ? text.substr(0, text.find('\n')) : columns_above(text, part);
    return columns.empty() || part.starts_with(columns) ? std::string(part) : fmt::format("{}\n{}", columns, part);
}

std::string date_of(records::ChatCitation const& citation, TimeZone const& zone)
{
    constexpr int64_t LAST_MS = 253'402'300'799'999; // of the year 9999
    if (citation.timestamp_ms <= 0 || citation.timestamp_ms > LAST_MS)
        return "undated";
    CivilTime const time = zone.civil(citation.timestamp_ms);
    return has_text(citation) ? date_text(time) : minute_text(time);
}

std::vector<records::ChatCitation> nearest_parts(
    std::span<storage::QuestionWord const> words, std::span<records::ChatCitation const> citations)
{
    std::vector<records::ChatCitation> places(citations.begin(), citations.end());
    std::vector<std::string> texts;
    for (records::ChatCitation const& place : places)
        texts.push_back(has_text(place) ? without_trails(place.snippet) : "");
    size_t const longest = longest_part(texts);
    for (size_t i = 0; i < places.size(); ++i) {
        std::string const part = storage::Excerpts(words, longest).next(texts[i], 0, {}).value_or("");
        places[i].snippet = mark_words(words, under_columns(places[i], whole_sentences(part)));
    }
    return places;
}

// "[1] Lease (", by which a passage is known whatever the time zone says of its date.
static std::string beginning_of(records::ChatCitation const& citation)
{
    return fmt::format("[{}] {} (", citation.citation_index, citation.title);
}

std::string write_passages(std::span<records::ChatCitation const> citations, TimeZone const& zone)
{
    std::string text;
    for (records::ChatCitation const& citation : citations) {
        std::string const place = citation.locator_label ? fmt::format(", {}", *citation.locator_label) : "";
        text += fmt::format("{}{}{}) {}\n{}\n\n", beginning_of(citation), date_of(citation, zone), place,
            citation.file_path_or_url, rules::scrub_untrusted_directives(text::trim(without_trails(citation.snippet))));
    }
    text.resize(text::trim_end(text).size());
    return text;
}

std::vector<std::string> read_passages(std::string_view text, std::span<records::ChatCitation const> citations)
{
    std::vector<std::string> passages;
    size_t at = citations.empty() ? text.npos : text.find(beginning_of(citations[0]));
    for (size_t i = 0; i < citations.size() && at != text.npos; ++i) {
        size_t const begin = std::min(text.find('\n', at), text.size());
        bool const is_last = i + 1 == citations.size();
        at = is_last ? text.size() : text.find("\n\n" + beginning_of(citations[i + 1]), begin);
        if (at != text.npos)
            passages.emplace_back(text::trim(text.substr(begin, at - begin)));
        at = at == text.npos ? at : std::min(at + 2, text.size());
    }
    return passages.size() == citations.size() ? passages : std::vector<std::string>();
}

std::string bold_in_markdown(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "<b>", "**"), "</b>", "**");
}

} // namespace vembra::llm
