#include "resolver/title_from_text.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <span>
#include <unordered_set>

namespace vembra::resolver {

namespace {
using Title = std::optional<std::string>;

constexpr std::string_view SUBJECT_LINE_PREFIXES[] = {"subject:", "sub ject:", "re:", "regarding:"};
constexpr std::string_view SUBJECT_MARKERS[] = {"Sub ject: ", "Subject: ", "RE: ", "Regarding: "};
constexpr std::string_view CITATION_MARKERS[] = {"ACM Reference Format:", "Reference Format:"};
constexpr std::string_view LICENCE_MARKERS[] = {"license . ", "license. ", "License . ", "License. "};
constexpr std::string_view ARTICLE_TYPE_PREFIXES[] = {"Original Research Article ", "Research Article ",
    "Original Article ", "Short Communication ", "Technical Note ", "Review Article ", "Case Report ", "Brief Report ",
    "Communication ", "Perspective ", "Review ", "Article "};
constexpr std::string_view SECTION_MARKERS[] = {" National Science Foundation", " Project Description",
    " Principal Investigator", " Focus Areas:", " APPLICATION SUBMISSION DETAILS", " Abstract ", " ABSTRACT ",
    " Executive Summary", " 1. Introduction", " 1 Introduction", " I. Introduction", " Department of ",
    " University of ", " Institute of "};
constexpr std::string_view ARTICLE_LINES[] = {"review", "article", "original article", "research article",
    "original research", "communication", "short communication", "case report", "perspective", "technical note",
    "brief report", "preprint"};
constexpr std::string_view BOILERPLATE_PREFIXES[] = {"page ",
    "academic editor:", "received:", "revised:", "accepted:", "published:", "copyright:", "licensee ",
    "this article is", "citation:", "journal of ", "issn ", "doi:", "http://", "https://", "arxiv:", "volume ",
    "issue ", "department of ", "division of ", "faculty of ", "school of ", "college of ", "institute of ",
    "university", "email:", "e-mail:", "tel:", "phone:", "fax:", "to: ", "from: ", "dear ", "date: "};
constexpr std::string_view CONTINUATION_ENDINGS[] = {" of", " for", " in", " on", " to", " and", " with", ":", "-"};

// Capitalised words that stand in titles, not in names of people.
constexpr std::string_view TOPIC_WORDS[] = {"systems", "system", "networks", "network", "algorithms", "algorithm",
    "models", "model", "framework", "frameworks", "review", "analysis", "finance", "management", "learning",
    "computing", "architecture", "architectures", "optimization", "research", "applications", "application", "methods",
    "method", "intelligence", "security", "privacy", "scheduling", "scheduler", "protocols", "protocol", "hardware",
    "software", "database", "databases", "inference", "generation", "discovery", "enrichment", "metadata", "science",
    "engineering", "processing", "evaluation", "benchmark", "benchmarks", "survey", "overview", "study", "approach",
    "design", "control", "synthesis", "retrieval", "quantization", "clusters", "workloads", "centers", "machines"};

Title title_of(std::string_view candidate, size_t fewest_chars, size_t most_chars)
{
    size_t const length = text::char_len(candidate);
    if (length < fewest_chars || length > most_chars)
        return std::nullopt;
    return std::string(candidate);
}

std::string_view cleaned(std::string_view candidate)
{
    candidate = text::trim(text::trim_chars(text::trim(candidate), "\""));
    return text::trim(text::trim_end_chars(candidate, ".;"));
}

// The place of the first of `endings` that occurs at all, in the order in which they are asked for.
size_t find_first_known(std::string_view text, std::initializer_list<std::string_view> endings)
{
    for (std::string_view const ending : endings) {
        if (size_t const at = text.find(ending); at != text.npos)
            return at;
    }
    return text.npos;
}

Title title_in_subject_lines(std::string_view text)
{
    constexpr size_t LINES = 25;
    for (size_t i = 0; i < LINES && !text.empty(); ++i) {
        size_t const end = std::min(text.find('\n'), text.size());
        std::string_view const line = text::trim(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
        for (std::string_view const prefix : SUBJECT_LINE_PREFIXES) {
            if (!text::starts_with_ignoring_ascii_case(line, prefix))
                continue;
            if (Title title = title_of(cleaned(line.substr(prefix.size())), 10, 220))
                return title;
        }
    }
    return std::nullopt;
}

Title title_after_subject_marker(std::string_view text)
{
    constexpr size_t LAST_START = 1200;
    constexpr size_t MOST_BYTES = 200;
    for (std::string_view const marker : SUBJECT_MARKERS) {
        size_t const at = text.find(marker);
        if (at >= LAST_START)
            continue;
        std::string_view const rest = text.substr(at + marker.size());
        size_t end = find_first_known(rest, {"Dear ", "\n", ". We are pleased", ". I am writing"});
        if (end == rest.npos)
            end = text::char_boundary(rest, MOST_BYTES);
        if (Title title = title_of(cleaned(rest.substr(0, end)), 10, 220))
            return title;
    }
    return std::nullopt;
}

// "algo- rithm" was one word before the line ended.
std::string without_line_hyphens(std::string_view text)
{
    std::string joined(text);
    for (size_t at; (at = joined.find("- ")) != joined.npos;) {
        if (at == 0 || at + 2 >= joined.size() || !text::is_letter(text::character_before(joined, at).value)
            || !text::is_letter(text::character_at(joined, at + 2).value))
            break;
        joined.erase(at, 2);
    }
    return joined;
}

Title title_in_citation(std::string_view text)
{
    constexpr size_t YEAR_BYTES = 7; // ". 2023" and what follows it
    for (std::string_view const marker : CITATION_MARKERS) {
        size_t const at = text.find(marker);
        if (at == text.npos)
            continue;
        std::string_view rest = text.substr(at + marker.size());
        size_t const year = find_first_known(rest, {". 20", ". 19"});
        if (year == rest.npos)
            continue;
        rest.remove_prefix(text::next_char_boundary(rest, year + YEAR_BYTES));
        size_t const end = find_first_known(rest, {". In ", ". in ", ". https://", ". DOI:"});
        if (end == rest.npos)
            continue;
        if (Title title = title_of(without_line_hyphens(text::trim(rest.substr(0, end))), 10, 200))
            return title;
    }
    return std::nullopt;
}

bool looks_like_name_word(std::string_view word)
{
    static std::unordered_set<std::string_view> const topics(std::begin(TOPIC_WORDS), std::end(TOPIC_WORDS));
    if (word.size() < 2 || word.find_first_of(":/(") != word.npos || !text::is_ascii_upper(word[0]))
        return false;
    if (word.size() == 2 && word[1] == '.')
        return true;
    return std::ranges::all_of(word.substr(1), [](char c) { return text::is_ascii_lower(c) || c == '-'; })
        && !topics.contains(text::ascii_lower(word));
}

bool looks_like_title_line(std::string_view line)
{
    line = text::trim(line);
    if (line.empty() || text::contains(line, '@'))
        return false;
    std::vector<std::string_view> const words = text::words(line);
    if (words.size() >= 2 && words.size() <= 4 && std::ranges::all_of(words, looks_like_name_word))
        return false; // somebody's name
    std::string const lowered = text::ascii_lower(line);
    if (text::starts_with_any(lowered, {"dear ", "to: ", "from: "})
        || find_first_known(lowered, {"department of", "university", "institute of", "editor-in-chief"}) != lowered.npos
        || text::contains(".;,!", line.back()))
        return false;
    if (!text::is_ascii_upper(line[0]) && !text::is_ascii_digit(line[0]))
        return false;

    size_t significant = 0;
    size_t capitalised = 0;
    for (std::string_view const word : words) {
        if (word.starts_with("1*") || word.starts_with("1,"))
            return false; // an affiliation
        if (std::ranges::count_if(word, text::is_ascii_letter) <= 3)
            continue;
        ++significant;
        capitalised += text::is_ascii_upper(*std::ranges::find_if(word, text::is_ascii_letter));
    }
    return significant > 0 && capitalised * 2 >= significant;
}

std::vector<std::string_view> body_lines(std::string_view text)
{
    std::vector<std::string_view> result;
    for (std::string_view line : text::lines(text)) {
        line = text::trim(line);
        std::string const lowered = text::ascii_lower(line);
        if (lowered.size() >= 4 && !is_one_of(lowered, ARTICLE_LINES)
            && !text::starts_with_any(lowered, BOILERPLATE_PREFIXES))
            result.push_back(line);
    }
    return result;
}

Title title_in_lines(std::vector<std::string_view> const& lines)
{
    for (size_t i = 0; i < std::min<size_t>(lines.size(), 3); ++i) {
        Title title = title_of(lines[i], 10, 150);
        if (!title || !looks_like_title_line(lines[i]))
            continue;
        bool const goes_on = text::ends_with_any(lines[i], CONTINUATION_ENDINGS);
        if (goes_on && i + 1 < lines.size() && title_of(lines[i + 1], 4, 100) && looks_like_title_line(lines[i + 1]))
            return std::string(text::trim_end_chars(lines[i], "-")) + " " + std::string(lines[i + 1]);
        return title;
    }
    return std::nullopt;
}

// In "A Title Of Words Jane Doe1, John Roe2" the affiliation mark at word 6 tells that four words are the title.
// Nothing when the word is no such mark or no author stands before it.
std::optional<size_t> title_words_before(std::vector<std::string_view> const& words, size_t mark)
{
    std::string_view const word = words[mark];
    bool const is_bare = word == "1" || word.starts_with("1,") || word.starts_with("1*") || word.starts_with("1;");
    bool const ends_a_name = word.size() > 2 && (word.ends_with("1*") || word.ends_with("1,"));
    if (!is_bare && !ends_a_name)
        return std::nullopt;
    size_t const look_back = ends_a_name ? 2 : 3;
    size_t before = 0;
    while (before < look_back && before < mark && looks_like_name_word(words[mark - 1 - before]))
        ++before;
    if (before + ends_a_name < 2 || mark - before < 2)
        return std::nullopt;
    return mark - before;
}

Title title_before_authors(std::string_view text)
{
    constexpr size_t LAST_LICENCE = 600;
    constexpr size_t MOST_BYTES = 350;
    constexpr size_t FIRST_MARK = 4;
    for (std::string_view const marker : LICENCE_MARKERS) {
        if (size_t const at = text.find(marker); at < LAST_LICENCE) {
            text = text::trim(text.substr(at + marker.size()));
            break;
        }
    }
    for (std::string_view const prefix : ARTICLE_TYPE_PREFIXES) {
        if (text.size() > prefix.size() && text.starts_with(prefix)) {
            text = text::trim(text.substr(prefix.size()));
            break;
        }
    }
    if (text.size() <= 9)
        return std::nullopt;

    std::vector<std::string_view> const words = text::words(text.substr(0, text::char_boundary(text, MOST_BYTES)));
    for (size_t i = FIRST_MARK; i < words.size(); ++i) {
        std::optional<size_t> const count = title_words_before(words, i);
        if (!count)
            continue;
        std::string const joined = text::join(std::span(words).first(*count), " ");
        if (Title title = title_of(text::trim(text::trim_end_chars(joined, ".,;")), 10, 200))
            return title;
    }

    size_t cut = text.npos;
    for (std::string_view const marker : SECTION_MARKERS) {
        if (size_t const at = text.find(marker); at >= 10 && at <= 220)
            cut = std::min(cut, at);
    }
    if (cut == text.npos)
        return std::nullopt;
    return title_of(text::trim(text::trim_end_chars(text.substr(0, cut), ".,;")), 10, 220);
}
} // namespace

Title title_from_text(std::string_view text)
{
    text = text::trim(text);
    if (text.empty())
        return std::nullopt;
    for (auto const pass : {title_in_subject_lines, title_after_subject_marker, title_in_citation}) {
        if (Title title = pass(text))
            return title;
    }
    std::vector<std::string_view> const lines = body_lines(text);
    if (Title title = title_in_lines(lines))
        return title;
    return title_before_authors(lines.empty() ? text : lines[0]);
}

} // namespace vembra::resolver
