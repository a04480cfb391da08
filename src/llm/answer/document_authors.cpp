#include "llm/answer/document_authors.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "llm/answer/passage_text.h"
#include "resolver/person_names.h"

#include <algorithm>
#include <span>

namespace vembra::llm {

namespace {
using records::ChatCitation;
using Names = std::vector<std::string>;
using Words = std::vector<std::string>;

constexpr std::string_view OVERVIEW_LABEL = "Neural Intelligence Overview";
constexpr std::string_view OVERVIEW_MARKS[] = {
    "### 📄 Vivade Duvavada Daviverovode Overview", "**Author(s) / Creator(s):**"};
constexpr std::string_view OVERVIEW_AUTHOR_LINES[] = {
    "**Author(s) / Creator(s):**", "Author(s) / Creator(s):", "**Authors:**", "Authors:"};
constexpr std::string_view FIRST_PAGE_LABELS[] = {"Page 1", "p. 1", "Page 0"};
constexpr std::string_view REFERENCE_MARKERS[] = {
    "ACM Reference Format:", "Reference Format:", "Citation:", "Cite as:"};
constexpr std::string_view AUTHOR_LINES[] = {"author:", "authors:", "by:", "written by:"};
constexpr std::string_view END_OF_FRONT_MATTER[] = {"\nAbstract", "Abstract", "ABSTRACT", "Introduction"};
constexpr size_t AUTHOR_LINES_WITHIN = 15;
constexpr size_t LONGEST_REFERENCE = 120;

void add_name(Names& names, std::string_view name)
{
    if (!name.empty())
        add_new(names, name);
}

std::vector<std::string_view> split_at_any(std::string_view text, std::string_view separators)
{
    return text::runs_of(text, [&](char32_t c) { return c >= 0x80 || !text::contains(separators, char(c)); });
}

std::vector<std::string_view> split_list(std::string_view text, std::string_view separators) // "a, b and c"
{
    std::vector<std::string_view> parts;
    for (std::string_view piece : split_at_any(text, separators)) {
        for (std::string_view part : text::split(piece, " and "))
            parts.push_back(part);
    }
    return parts;
}

Words words_of_name(std::string_view part)
{
    std::string letters;
    for (auto [c, at, length] : text::characters(part)) {
        if (text::is_letter(c) || text::is_white_space(c) || c == '-' || c == '\'')
            letters += part.substr(at, length);
    }
    std::vector<std::string_view> const words = text::words(letters);
    return {words.begin(), words.end()};
}

bool are_names(std::span<std::string const> words)
{
    return std::all_of(words.begin(), words.end(), resolver::is_person_name_word);
}

// "VIM(1) General Commands Manual" is nobody.
bool may_be_person(std::string_view part)
{
    return part.find_first_of("0123456789()[]{}/@") == part.npos;
}

Names names_in(std::vector<std::string_view> const& parts)
{
    Names names;
    for (std::string_view part : parts) {
        if (!may_be_person(part))
            continue;
        Words const words = words_of_name(part);
        if (words.size() >= 2 && words.size() <= 4 && are_names(words))
            add_name(names, text::join(words, " "));
    }
    return names;
}

Names names_in_overview(std::string_view snippet)
{
    Names names;
    for (std::string_view line : text::lines(snippet)) {
        line = text::trim(line);
        auto const label = std::find_if(std::begin(OVERVIEW_AUTHOR_LINES), std::end(OVERVIEW_AUTHOR_LINES),
            [&](std::string_view one) { return line.starts_with(one); });
        if (label == std::end(OVERVIEW_AUTHOR_LINES))
            continue;
        std::string const plain = strip_bold(line.substr(label->size()));
        names = names_in(split_at_any(plain, ",;"));
        if (!names.empty())
            break;
    }
    return names;
}

Names names_in_reference(std::string_view text)
{
    for (std::string_view marker : REFERENCE_MARKERS) {
        size_t const at = text.find(marker);
        if (at == text.npos)
            continue;
        std::string_view reference = text.substr(at + marker.size());
        size_t end = reference.find_first_of("0123456789");
        if (end == reference.npos)
            end = reference.find('.');
        if (end == reference.npos)
            end = text::char_boundary(reference, LONGEST_REFERENCE);
        if (Names names = names_in(split_list(text::trim(reference.substr(0, end)), ",;&")); !names.empty())
            return names;
    }
    return {};
}

Names names_in_author_line(std::string_view text)
{
    std::vector<std::string_view> lines = text::lines(text);
    lines.resize(std::min(lines.size(), AUTHOR_LINES_WITHIN));
    for (std::string_view line : lines) {
        if (!text::starts_with_any(text::ascii_lower(line), AUTHOR_LINES))
            continue;
        if (Names names = names_in(split_list(line.substr(line.find(':') + 1), ",;&")); !names.empty())
            return names;
    }
    return {};
}

// The words at the beginning that are names, two to four of them.
Words first_name_in(std::string_view part)
{
    Words words = may_be_person(part) ? words_of_name(part) : Words();
    auto const end = std::ranges::find_if_not(words, resolver::is_person_name_word);
    words.erase(end, words.end());
    return words.size() >= 2 && words.size() <= 4 ? words : Words();
}

// "Maria de" is one word, so that "Maria de Souza" isn't taken for two names.
Words merge_particles(Words const& words)
{
    Words merged;
    for (size_t i = 0; i < words.size(); ++i) {
        merged.push_back(words[i]);
        if (i + 1 == words.size() || !text::is_ascii_upper(words[i][0]))
            continue;
        std::string const& next = words[i + 1];
        if (next.size() <= 4 && std::all_of(next.begin(), next.end(), text::is_ascii_lower)
            && !resolver::is_non_name_word(next)) {
            merged.back() += " " + next;
            ++i;
        }
    }
    return merged;
}

// "Written by Jane Roe", "Copyright (C) 2006 - 2010 Jane Roe"
Names names_behind_marks(std::string_view text)
{
    static Pattern const MARKS(
        R"((?i)(?:written by|created by|authors?:|author is|copyright(?: \(c\)| ©)?(?: \d{4})?(?:\s?[-–,]\s?\d{4})*),?\s+([^\n.;<]+))");
    Names names;
    for (Pattern::Match const& match : MARKS.find_all(text)) {
        for (std::string_view part : split_list(match[1], ",&"))
            add_name(names, text::join(first_name_in(part), " "));
    }
    return names;
}

std::string name_in_front_matter(std::string_view part)
{
    if (!may_be_person(part))
        return {};
    Words const words = merge_particles(words_of_name(part));
    if (words.size() < 2)
        return {};
    if (words.size() <= 4 && are_names(words))
        return text::join(words, " ");
    // The last two or three names in a row.
    for (size_t end = words.size(); end > 0; --end) {
        size_t from = end;
        while (from > 0 && end - from < 3 && resolver::is_person_name_word(words[from - 1]))
            --from;
        if (end - from >= 2)
            return text::join(std::span(words).subspan(from, end - from), " ");
    }
    return {};
}

Names names_in_front_matter(std::string_view text)
{
    Names names;
    for (std::string_view marker : END_OF_FRONT_MATTER) {
        size_t const end = text.find(marker);
        if (end == text.npos)
            continue;
        for (std::string_view part : split_list(text.substr(0, end), ",;&\n"))
            add_name(names, name_in_front_matter(part));
        break;
    }
    return names;
}

bool is_first_page(ChatCitation const& citation)
{
    return citation.locator_label && text::contains_any(*citation.locator_label, FIRST_PAGE_LABELS);
}

bool has_abstract(ChatCitation const& citation)
{
    return text::contains_ignoring_ascii_case(citation.snippet, "abstract");
}

int front_page_rank(ChatCitation const& citation)
{
    return (is_first_page(citation) ? 1 : 3) - has_abstract(citation);
}

DocumentAuthorship authorship(Names names, ChatCitation const& citation, std::string_view place)
{
    return {std::move(names), document_title_of(citation), citation.locator_label.value_or(std::string(place))};
}
} // namespace

std::optional<DocumentAuthorship> find_document_authors(Citations const& citations)
{
    for (ChatCitation const* citation : citations) {
        if (citation->locator_label != OVERVIEW_LABEL && !text::contains_any(citation->snippet, OVERVIEW_MARKS))
            continue;
        if (Names names = names_in_overview(citation->snippet); !names.empty())
            return authorship(std::move(names), *citation, OVERVIEW_LABEL);
    }

    Citations by_front_page = citations;
    std::stable_sort(by_front_page.begin(), by_front_page.end(),
        [](auto const* a, auto const* b) { return front_page_rank(*a) < front_page_rank(*b); });
    for (ChatCitation const* citation : by_front_page) {
        if (!is_first_page(*citation) && (citation->locator_label || !has_abstract(*citation)))
            continue;
        // The lines tell names apart, so each is mended by itself.
        std::string const plain = strip_bold(citation->snippet);
        std::string page;
        for (std::string_view line : text::lines(plain))
            page += one_line(line) + "\n";
        for (auto find_names : {names_in_reference, names_in_author_line, names_in_front_matter}) {
            if (Names names = find_names(page); !names.empty())
                return authorship(std::move(names), *citation, "Page 1");
        }
    }
    for (ChatCitation const* citation : citations) {
        if (Names names = names_behind_marks(citation->snippet); !names.empty())
            return authorship(std::move(names), *citation, "Text");
    }
    return std::nullopt;
}

} // namespace vembra::llm
