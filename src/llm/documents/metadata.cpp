#include "llm/documents/metadata.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/documents/clean_sentences.h"
#include "llm/documents/document_type.h"
#include "llm/documents/executive_summary.h"
#include "llm/documents/phrases.h"
#include "resolver/document_title.h"
#include "resolver/person_names.h"
#include "resolver/title_from_text.h"
#include "rules/text_quality.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <vector>

namespace vembra::llm {

using enum records::DocumentSourceKind;
using records::NeuralDocumentIntelligence;

namespace {

constexpr size_t MOST_LISTED = 10;

constexpr std::string_view FILE_ENDINGS[] = {".pdf", ".docx", ".doc", ".xlsx", ".xls", ".pptx", ".ppt", ".md",
    ".markdown", ".txt", ".csv", ".html", ".htm", ".mhtml", ".xml", ".ifc", ".dxf", ".dcm", ".epub", ".ofx", ".vcf",
    ".ics", ".vtt", ".rs", ".py", ".ts", ".tsx", ".js", ".jsx", ".go", ".java", ".cpp", ".c", ".h", ".json", ".toml",
    ".yaml", ".yml"};

// Papers say here how they want to be cited: authors, year, title.
constexpr std::string_view CITATION_MARKS[] = {"ACM Reference Format:", "Reference Format:", "Citation:", "Cite as:"};

constexpr std::string_view ORGANISATIONS[] = {"University", "Institute", "Laboratory", "Department", "Google",
    "Microsoft", "Amazon", "Meta", "Apple", "ACM", "IEEE", "ArXiv"};

constexpr std::string_view METHODS[] = {"machine learning", "deep learning", "neural network", "reinforcement learning",
    "supervised learning", "unsupervised learning", "contrastive learning", "autoencoder", "bottleneck",
    "singular value decomposition", "knowledge graph", "vector embedding", "heuristic", "optimization",
    "classification", "regression", "layout analysis", "identity resolution", "hash chaining", "zero-knowledge",
    "decision science", "scoping review", "textrank", "reciprocal rank fusion"};

constexpr std::string_view KEYWORD_MARKS[] = {
    "keywords:", "key words:", "index terms:", "focus areas:", "ccs concepts:"};

// One document on its way to a record.
struct Document {
    std::string_view name;
    records::DocumentSourceKind kind;
    std::string excerpt;
    std::string lowered;
    std::vector<std::string_view> lines;
};

std::string clean_line(std::string_view line)
{
    std::string clean;
    for (auto const& [c, at, length] : text::characters(line)) {
        constexpr std::array<char32_t, 6> NOTHING {0xad, 0x200b, 0x200c, 0x200d, 0xfeff, 0xfffd};
        if (c == '\t' || text::is_white_space(c))
            clean += ' ';
        else if (text::is_control(c) || is_one_of(c, NOTHING))
            continue;
        else if ((c >= 0x2010 && c <= 0x2015) || c == 0x2212)
            clean += '-';
        else if (c >= 0x2018 && c <= 0x201b)
            clean += '\'';
        else if (c >= 0x201c && c <= 0x201f)
            clean += '"';
        else
            text::append(clean, c);
    }
    return text::collapse_white_space(clean);
}

std::string in_title_case(std::string_view words)
{
    std::vector<std::string> titled;
    for (std::string_view word : text::words(words)) {
        bool const has_own_case = std::any_of(word.begin() + 1, word.end(), text::is_ascii_upper);
        size_t const first = text::character_at(word, 0).length;
        titled.push_back(
            has_own_case ? std::string(word) : text::upper(word.substr(0, first)) + std::string(word.substr(first)));
    }
    return text::join(titled, " ");
}

std::string_view trimmed_of(std::string_view text, std::string_view characters)
{
    return text::trim(text::trim_chars(text::trim(text), characters));
}

// Title

std::optional<std::string> title_of_markdown(Document const& document)
{
    std::optional<std::string> second;
    for (std::string_view line : document.lines) {
        if (line.starts_with("# ")) {
            if (auto title = heading_title_candidate(line))
                return title;
        } else if (line.starts_with("## ") && !second) {
            second = heading_title_candidate(line);
        }
    }
    return second;
}

// "ski- ing" was broken at the end of a line.
void rejoin_words(std::string& title)
{
    for (size_t at = title.find("- "); at != title.npos && at > 0 && at + 2 < title.size(); at = title.find("- ")) {
        if (!text::is_letter(text::character_before(title, at).value)
            || !text::is_letter(text::character_at(title, at + 2).value))
            break;
        title.erase(at, 2);
    }
}

// "… Ada Lovelace. 2023. The title. In Proceedings …"
std::optional<std::string> title_in_citation(std::string_view excerpt)
{
    constexpr size_t YEAR = 7; // ". 2023."
    for (std::string_view mark : {CITATION_MARKS[0], CITATION_MARKS[1]}) {
        size_t const at = excerpt.find(mark);
        if (at == excerpt.npos)
            continue;
        std::string_view const citation = excerpt.substr(at + mark.size());
        size_t year = citation.find(". 20");
        if (year == citation.npos)
            year = citation.find(". 19");
        if (year == citation.npos || year + YEAR >= citation.size())
            continue;
        std::string_view const rest = citation.substr(text::next_char_boundary(citation, year + YEAR));
        for (std::string_view end : {". In ", ". in ", ". \n"}) {
            size_t const stop = rest.find(end);
            if (stop == rest.npos)
                continue;
            std::string title(text::trim(rest.substr(0, stop)));
            if (title.size() < 6 || title.size() > 200)
                break;
            rejoin_words(title);
            return title;
        }
    }
    return std::nullopt;
}

std::optional<std::string> title_in_first_lines(Document const& document)
{
    static constexpr std::string_view NO_TITLES[] = {
        "page ", "http", "copyright", "all rights", "volume ", "issue ", "sc workshops", "ieee", "acm"};
    for (size_t i = 0; i < std::min<size_t>(document.lines.size(), 5); ++i) {
        std::string_view const line = document.lines[i];
        if (text::starts_with_any(text::lower(line), NO_TITLES) || line.starts_with('#') || line.ends_with(':')
            || line.size() < 6 || line.size() > 150)
            continue;
        std::string_view const next = i + 1 < document.lines.size() ? document.lines[i + 1] : "";
        if (text::ends_with_any(line, {" on", " for", " of", " in", " and", "-"}) && next.size() >= 4
            && next.size() <= 100 && !text::contains(next, '@'))
            return fmt::format("{} {}", text::trim_end_chars(line, "-"), next);
        return std::string(line);
    }
    return std::nullopt;
}

// A line that is nearly all of the text is no title, nor is one whose sentence goes on below it.
bool stands_over_text(std::string_view title, std::string_view text)
{
    constexpr size_t LONGEST_JOINED = 60; // of several lines
    if (text::is_ascii_digit(title.front()) && text::contains(title, ", "))
        return false; // a street and its town
    size_t const at = text.find(title);
    if (at == text.npos)
        return title.size() <= LONGEST_JOINED && title.size() * 2 < text.size();
    std::string_view const rest = text.substr(at + title.size());
    std::string_view const next = text::trim(rest);
    // "Passport: until 2029" over "Licence: until 2033" is a fact as well.
    if (text::contains(title, ": ") && text::contains(next.substr(0, next.find('\n')), ": "))
        return false;
    return next.size() > title.size() && rest.front() == '\n' && !text::is_lower(text::character_at(next, 0).value);
}

std::string humanize_title(std::string_view name)
{
    name = text::trim(name);
    bool const is_file = text::ends_with_any(text::lower(name), FILE_ENDINGS) || !text::contains(name, ' ')
        || text::contains(name, '/') || text::contains(name, '\\');
    return is_file ? resolver::document_title_from_path(name) : std::string(name);
}

std::string title_of(Document const& document)
{
    std::string const usual = humanize_title(document.name);
    if (is_one_of(document.kind, std::array {Markdown, Html, Mhtml, RichMarkup}))
        return title_of_markdown(document).value_or(usual);
    if (is_one_of(document.kind, std::array {Code, Csv, Xlsx, StructuredData, Notebook}))
        return usual; // their first line is data
    if (auto title = title_in_citation(document.excerpt))
        return *title;
    std::string_view const name = text::trim(document.name);
    bool const says_little = !text::contains(name, ' ') || text::contains(name, '.') || text::words(name).size() <= 3;
    if (!says_little)
        return usual;
    auto title = resolver::title_from_text(document.excerpt);
    if (!title)
        title = title_in_first_lines(document);
    return title && stands_over_text(*title, document.excerpt) ? *title : usual;
}

// Authors

// "J." or "J.R.R."
bool is_initials(std::string_view word)
{
    for (size_t at = 0; at < word.size(); at += 2) {
        if (!text::is_ascii_upper(word[at]) || word.substr(at + 1, 1) != ".")
            return false;
    }
    return !word.empty();
}

// Two to four words that all look like parts of a name.
void add_person(std::vector<std::string>& people, std::string_view text)
{
    std::string letters;
    for (auto const& [c, at, length] : text::characters(text)) {
        if (text::is_letter(c) || text::is_white_space(c) || c == '-' || c == '\'' || c == '.')
            text::append(letters, c);
    }
    std::vector<std::string_view> words = text::words(letters);
    for (std::string_view& word : words)
        word = is_initials(word) ? word : text::trim_chars(word, ".");
    auto const is_name = [](std::string_view word) { return is_initials(word) || resolver::is_person_name_word(word); };
    if (words.size() >= 2 && words.size() <= 4 && std::ranges::all_of(words, is_name) && !is_initials(words.back()))
        add_new(people, text::join(words, " "));
}

void add_people(std::vector<std::string>& people, std::string_view list)
{
    for (std::string_view part : text::runs_of(list, [](char32_t c) { return c != ',' && c != ';' && c != '&'; })) {
        for (std::string_view person : text::split(part, " and "))
            add_person(people, person);
    }
}

std::vector<std::string> people_in_citation(std::string_view excerpt)
{
    constexpr size_t MOST_BYTES = 120;
    std::vector<std::string> people;
    for (std::string_view mark : CITATION_MARKS) {
        size_t const at = excerpt.find(mark);
        if (at == excerpt.npos)
            continue;
        std::string_view rest = excerpt.substr(at + mark.size());
        size_t end = rest.find_first_of("0123456789");
        if (end == rest.npos)
            end = rest.find('.');
        if (end == rest.npos)
            end = text::char_boundary(rest, std::min(MOST_BYTES, rest.size()));
        add_people(people, rest.substr(0, end));
        if (!people.empty())
            break;
    }
    return people;
}

// "Authors: Ada Lovelace; Charles Babbage"
std::vector<std::string> people_in_author_line(std::vector<std::string_view> const& lines)
{
    std::vector<std::string> people;
    for (size_t i = 0; i < std::min<size_t>(lines.size(), 10); ++i) {
        std::string_view line = lines[i];
        if (!text::starts_with_any(text::lower(line), {"author:", "authors:", "by ", "by:", "written by "}))
            continue;
        if (size_t const colon = line.find(':'); colon != line.npos) {
            line.remove_prefix(colon + 1);
            line = line.substr(0, line.find(':'));
        }
        while (text::starts_with_ignoring_ascii_case(line, "by "))
            line.remove_prefix(3);
        for (std::string_view part : text::runs_of(line, [](char32_t c) { return c != ';' && c != ','; })) {
            add_person(people, part);
        }
        break;
    }
    return people;
}

std::vector<std::string> people_above_abstract(std::string_view excerpt)
{
    static constexpr std::string_view NO_PEOPLE[] = {"university", "department", "school", "institute", "college",
        "laboratory", "center", "@", "http", "conference", "workshop", "proceedings", "usa", "copyright", "permission"};
    size_t abstract = excerpt.find("Abstract");
    if (abstract == excerpt.npos)
        abstract = excerpt.find("ABSTRACT");
    std::vector<std::string> people;
    if (abstract == excerpt.npos)
        return people;
    auto const lines = text::lines(excerpt.substr(0, abstract));
    for (size_t i = 1; i < lines.size() && people.empty(); ++i) {
        std::string_view const line = text::trim(lines[i]);
        if (line.size() >= 4 && line.size() <= 100 && !text::contains_any(text::lower(line), NO_PEOPLE))
            add_people(people, line);
    }
    return people;
}

std::vector<std::string> authors_of(Document const& document)
{
    std::vector<std::string> people = people_in_citation(document.excerpt);
    if (people.empty())
        people = people_in_author_line(document.lines);
    if (people.empty())
        people = people_above_abstract(document.excerpt);
    if (people.empty() && document.kind == Pdf && document.lines.size() >= 2 && document.lines[1].size() <= 200
        && text::contains(document.lines[1], ',') && !text::contains(document.lines[1], ':')) {
        for (std::string_view part : text::split(document.lines[1], ","))
            add_person(people, part);
    }
    return people;
}

std::optional<std::string> organisation_of(std::vector<std::string_view> const& lines)
{
    constexpr size_t MOST_WORDS = 6;
    for (size_t i = 0; i < std::min<size_t>(lines.size(), 15); ++i) {
        std::string_view const line = trimmed_of(lines[i], ",.");
        bool const is_name = text::words(line).size() <= MOST_WORDS && line.find_first_of("0123456789:") == line.npos;
        if (is_name && text::contains_any(line, ORGANISATIONS))
            return std::string(line);
    }
    return std::nullopt;
}

// Topics

void add_up_to_most(std::vector<std::string>& list, std::vector<std::string> const& more)
{
    for (std::string const& one : more) {
        if (list.size() < MOST_LISTED)
            add_new(list, one);
    }
}

std::vector<std::string> stated_keywords(Document const& document)
{
    constexpr size_t MOST_BYTES = 160;
    std::vector<std::string> topics;
    std::string const lowered = text::ascii_lower(document.excerpt); // places in it are places in the excerpt
    for (std::string_view mark : KEYWORD_MARKS) {
        size_t const at = lowered.find(mark);
        if (at == lowered.npos)
            continue;
        std::string_view const rest = std::string_view(document.excerpt).substr(at + mark.size());
        size_t end = rest.find('\n');
        if (end == rest.npos)
            end = rest.find('.');
        if (end == rest.npos)
            end = text::char_boundary(rest, std::min(MOST_BYTES, rest.size()));
        for (std::string_view topic :
            text::runs_of(rest.substr(0, end), [](char32_t c) { return c != ',' && c != ';' && c != '!'; })) {
            topic = text::trim(text::trim_unless(text::trim(topic), [](char32_t c) {
                return !is_one_of(c, std::array<char32_t, 5> {'*', '_', '.', '-', U'•'});
            }));
            if (topic.size() >= 3 && topic.size() <= 50)
                add_new(topics, std::string(topic));
        }
        if (!topics.empty())
            break;
    }
    return topics;
}

std::vector<std::string> topics_of(Document const& document, std::vector<std::string> const& phrases)
{
    std::vector<std::string> topics = stated_keywords(document);
    add_up_to_most(topics, phrases);
    return topics;
}

// A document says so of itself in a line of its own. What merely speaks of secrets is none.
std::optional<std::string> confidentiality_of(std::vector<std::string_view> const& lines)
{
    constexpr size_t LONGEST = 60;
    for (std::string_view const line : lines) {
        std::string const lowered = text::lower(line.substr(0, LONGEST));
        if (line.size() > LONGEST)
            continue;
        if (text::contains_any(lowered, {"internal use only", "restricted"}))
            return "internal";
        if (text::contains_any(lowered, {"confidential", "proprietary"}))
            return "confidential";
    }
    return std::nullopt;
}

} // namespace

std::string build_clean_excerpt(std::string_view text, records::DocumentSourceKind kind, size_t most_characters)
{
    constexpr size_t READ_AT_MOST = 24'000; // characters
    constexpr size_t SHORTEST_RATED_LINE = 25;
    constexpr float LEAST_QUALITY = 0.45f;
    if (kind == Pdf)
        return prepare_analysis_text(text, most_characters);
    std::vector<std::string> kept;
    size_t total = 0;
    for (std::string_view line : text::lines(text::first_chars(text, READ_AT_MOST))) {
        std::string clean = clean_line(line);
        if (clean.empty() || (clean.size() >= SHORTEST_RATED_LINE && rules::text_quality_score(clean) < LEAST_QUALITY))
            continue;
        total += text::char_len(clean) + 1;
        kept.push_back(std::move(clean));
        if (total >= most_characters)
            break;
    }
    return text::join(kept, "\n");
}

std::optional<std::string> heading_title_candidate(std::string_view line)
{
    static constexpr std::string_view NO_TITLES[] = {
        "wikipedia", "navigation", "main menu", "table of contents", "contents", "breadcrumb"};
    std::string_view title = text::trim(text::trim_start_chars(text::trim(line), "#"));
    title = text::trim(text::trim_chars(text::trim_chars(title, "*"), "`"));
    constexpr std::string_view PATH = "breadcrumb:";
    if (text::starts_with_ignoring_ascii_case(title, PATH))
        title = text::trim(text::split(title.substr(PATH.size()), " > ").back());
    size_t const length = text::char_len(title);
    std::string const lowered = text::lower(title);
    if (length < 3 || length > 160 || title.starts_with('[') || title.starts_with("![")
        || (length > 90 && title.ends_with('.')) || text::starts_with_any(lowered, {"from wikipedia", "jump to "})
        || is_one_of(lowered, NO_TITLES))
        return std::nullopt;
    return std::string(title);
}

NeuralDocumentIntelligence extract_metadata_heuristics(
    std::string_view text, std::string_view name, records::DocumentSourceKind kind)
{
    constexpr size_t READ_AT_MOST = 12'000;
    Document document {.name = name, .kind = kind, .excerpt = build_clean_excerpt(text, kind, READ_AT_MOST)};
    document.lowered = text::lower(document.excerpt);
    for (std::string_view line : text::lines(document.excerpt)) {
        if (line = text::trim(line); !line.empty())
            document.lines.push_back(line);
    }

    NeuralDocumentIntelligence found;
    found.document_title = title_of(document);
    found.authors_or_creators = authors_of(document);
    found.organization_or_source = organisation_of(document.lines);
    found.document_type = classify_document_type(document.excerpt, name, kind);
    found.executive_summary = extract_executive_summary(document.excerpt, found.document_title, kind);
    found.technologies_and_tools = technologies_in(document.excerpt, name, kind);
    for (std::string_view method : METHODS) {
        if (text::contains(document.lowered, method))
            found.methodologies.push_back(in_title_case(method));
    }
    found.key_topics = topics_of(document, extract_capitalized_phrases(document.excerpt, found.authors_or_creators));
    found.key_takeaways.push_back("Core Focus: " + found.document_title);
    if (!found.technologies_and_tools.empty())
        found.key_takeaways.push_back("Key Tech Stack: " + text::join(found.technologies_and_tools, ", "));
    if (!found.methodologies.empty())
        found.key_takeaways.push_back("Methodology: " + text::join(found.methodologies, ", "));
    for (std::string_view question : {"What are the main findings of {}?",
             "Who are the authors and contributors of {}?", "What methodologies and technologies are used in {}?"})
        found.suggested_questions.push_back(fmt::format(fmt::runtime(question), found.document_title));
    found.confidentiality = confidentiality_of(document.lines);
    found.is_extractive_fallback = true;
    return found;
}

} // namespace vembra::llm
