#include "llm/answer/resume_profile.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "llm/answer/passage_text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
using Texts = std::vector<std::string>;

constexpr std::string_view EDUCATION[] = {"university", "college", "institute", "school of", "academy", "polytechnic",
    "degree", "bachelor", "master", "doctorate", "ph.d", "m.b.a", "b.s.", "m.s.", "b.tech", "m.tech", "graduated",
    "gpa"};
constexpr std::string_view CERTIFICATIONS[] = {"certified", "certification", "certificate", "credential", "accredited",
    "specialization", "lean", "sigma", "analytics", "data-driven", "business metrics", "pmp", "scrum"};
constexpr std::string_view PROFILES[] = {
    "linkedin", "linked in", "github", "google scholar", "portfolio", "website", "orcid", "or ci d"};
constexpr std::string_view CONTACTS[] = {
    "open to relocate", "willing to relocate", "remote", "redacted_phone", "phone", "tel:"};
constexpr std::string_view NO_NAMES[] = {"resume", "cv", "curriculum", "vitae", "fullwidth", "1page"};
constexpr std::string_view PAGES[] = {"Page 1", "Page 2", "Page 3"};
constexpr std::string_view EXTENSIONS[] = {".pdf", ".docx", ".doc"};
constexpr size_t MOST_LINES = 5;

void add_text(Texts& texts, std::string_view text, size_t most = SIZE_MAX)
{
    if (!text.empty() && texts.size() < most)
        add_new(texts, text);
}

bool is_place(std::string_view piece) // "Austin, TX 78701"
{
    static Pattern const place(R"([A-Z][A-Za-z.' -]+,? [A-Z]{2}(?: \d{5})?)");
    return place.matches_all_of(piece);
}

struct Profile {
    Texts contact;
    Texts links;
    Texts education;
    Texts certifications;

    void read_line(std::string_view line)
    {
        std::string const lowered = text::ascii_lower(line);
        if (text::contains_any(lowered, EDUCATION))
            add_text(education, line, MOST_LINES);
        if (text::contains_any(lowered, CERTIFICATIONS))
            add_text(certifications, line, MOST_LINES);
        for (std::string_view piece : text::runs_of(line, [](char32_t c) { return c != '|' && c != ';'; })) {
            if (piece = text::trim(piece); is_place(piece)) {
                add_text(contact, piece);
                continue;
            }
            for (std::string_view item : text::split(piece, ","))
                read_item(text::trim(item));
        }
    }

    void read_item(std::string_view item)
    {
        std::string const lowered = text::ascii_lower(item);
        if (text::contains(item, '@'))
            add_text(contact, item);
        else if (text::contains_any(lowered, PROFILES))
            add_text(links, item);
        else if (is_place(item) || text::contains_any(lowered, CONTACTS))
            add_text(contact, item);
    }
};

size_t page_order(records::ChatCitation const& citation)
{
    std::string const label = citation.locator_label.value_or("");
    return size_t(std::find_if(std::begin(PAGES), std::end(PAGES), [&](std::string_view page) {
        return text::contains(label, page);
    }) - std::begin(PAGES));
}

std::string name_in_title(std::string title)
{
    for (std::string_view extension : EXTENSIONS)
        title = text::replace_all(title, extension, "");
    // "Jane_Roe_Resume"
    if (!text::contains(title, ' '))
        std::replace_if(
            title.begin(), title.end(), [](char c) { return c == '_' || c == '-'; }, ' ');
    std::vector<std::string_view> words = text::words(title);
    std::erase_if(words, [](std::string_view word) { return is_one_of(text::ascii_lower(word), NO_NAMES); });
    return text::join(words, " ");
}

std::string name_in_lines(Citations const& documents)
{
    for (auto const* document : documents) {
        for (std::string_view line : text::lines(document->snippet)) {
            std::vector<std::string_view> const words = text::words(line);
            if (words.size() >= 2 && words.size() <= 4
                && std::all_of(words.begin(), words.end(), [](auto word) { return text::is_ascii_upper(word[0]); }))
                return text::join(words, " ");
        }
    }
    return {};
}

std::string list_lines(std::string_view heading, Texts const& lines)
{
    return lines.empty() ? "" : fmt::format("{}\n- {}\n\n", heading, text::join(lines, "\n- "));
}
} // namespace

std::string describe_resume(Citations const& documents)
{
    Citations pages = documents;
    std::stable_sort(
        pages.begin(), pages.end(), [](auto const* a, auto const* b) { return page_order(*a) < page_order(*b); });
    Profile profile;
    for (auto const* page : pages) {
        for (std::string_view line : text::lines(page->snippet))
            profile.read_line(text::trim(line));
    }
    std::string const title = document_title_of(*pages.front());
    std::string name = name_in_title(title);
    if (name.empty())
        name = name_in_lines(pages);
    if (name.empty())
        name = title;

    std::string text = fmt::format("This resume belongs to **{}** (from document *{}*).\n\n**Candidate Overview:**\n"
                                   "- **Subject / Candidate:** **{}**\n",
        name, title, name);
    if (!profile.contact.empty())
        text += fmt::format("- **Location & Contact:** {}\n", text::join(profile.contact, " • "));
    if (!profile.links.empty())
        text += fmt::format("- **Profiles & Links:** {}\n", text::join(profile.links, " • "));
    return text + "\n" + list_lines("**🎓 Education & Academic Background:**", profile.education)
        + list_lines("**🏆 Certifications & Core Competencies:**", profile.certifications);
}

} // namespace vembra::llm
