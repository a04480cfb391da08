#include "llm/answer/places.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/directives.h"
#include "storage/search/excerpts.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
// Without the lines that tell where in its document a passage stands: nobody wrote those.
std::string without_trails(std::string_view text)
{
    std::vector<std::string_view> lines = text::split(text, "\n");
    std::erase_if(lines, [](std::string_view line) { return line.starts_with("Breadcrumb: "); });
    return text::join(lines, "\n");
}

// Those that tell that a part was cut out of a text don't stand there.
std::string_view without_dots(std::string_view part)
{
    constexpr std::string_view DOTS = "...";
    if (part.starts_with(DOTS))
        part.remove_prefix(DOTS.size());
    if (part.ends_with(DOTS))
        part.remove_suffix(DOTS.size());
    return part;
}

// What a row of a table is about stands over its columns.
std::string under_columns(records::ChatCitation const& citation, std::string_view part)
{
    constexpr std::string_view TABLES[] = {"Csv", "Xlsx"};
    std::string_view const columns = std::string_view(citation.snippet).substr(0, citation.snippet.find('\n'));
    return !is_one_of(citation.source_kind, TABLES) || part.starts_with(columns) ? std::string(part)
                                                                                 : fmt::format("{}\n{}", columns, part);
}
} // namespace

bool has_text(records::ChatCitation const& citation)
{
    constexpr std::string_view WITHOUT[] = {"Session", "FocusBlock", "WorkAction"};
    return !is_one_of(citation.source_kind, WITHOUT) && !text::trim(citation.snippet).empty();
}

std::string date_of(records::ChatCitation const& citation, TimeZone const& zone)
{
    constexpr int64_t LAST_MS = 253'402'300'799'999; // of the year 9999
    if (citation.timestamp_ms <= 0 || citation.timestamp_ms > LAST_MS)
        return "undated";
    CivilTime const time = zone.civil(citation.timestamp_ms);
    std::string const day = fmt::format("{:04}-{:02}-{:02}", time.year, time.month, time.day);
    return has_text(citation) ? day : fmt::format("{} {:02}:{:02}", day, time.hour, time.minute);
}

std::string nearest_part(std::string_view question, records::ChatCitation const& citation)
{
    constexpr size_t CHARACTERS = 500;
    if (!has_text(citation))
        return {};
    auto const words = storage::question_words(question);
    storage::Excerpts excerpts(words, CHARACTERS);
    std::string const part = excerpts.next(without_trails(citation.snippet), 0, {}).value_or("");
    return mark_words(words, under_columns(citation, without_dots(part)));
}

std::vector<records::ChatCitation> nearest_places(
    std::string_view question, std::span<records::ChatCitation const> citations)
{
    constexpr size_t MOST = 3;
    if (std::ranges::any_of(citations, has_text))
        citations = citations.first(std::min(citations.size(), MOST));
    std::vector<records::ChatCitation> places(citations.begin(), citations.end());
    for (records::ChatCitation& place : places)
        place.snippet = nearest_part(question, place);
    return places;
}

std::string write_passages(std::span<records::ChatCitation const> citations, TimeZone const& zone)
{
    std::string text;
    for (records::ChatCitation const& citation : citations) {
        std::string const place = citation.locator_label ? fmt::format(", {}", *citation.locator_label) : "";
        text += fmt::format("[{}] {} ({}{}) {}\n{}\n\n", citation.citation_index, citation.title,
            date_of(citation, zone), place, citation.file_path_or_url,
            rules::scrub_untrusted_directives(text::trim(without_trails(citation.snippet))));
    }
    text.resize(text::trim_end(text).size());
    return text;
}

std::string bold_in_markdown(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "<b>", "**"), "</b>", "**");
}

} // namespace vembra::llm
