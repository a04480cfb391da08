#include "ingestor/contextual_text.h"

#include "base/lists.h"
#include "base/text.h"
#include "ingestor/code_structure.h"
#include "ingestor/identifier_words.h"
#include "rules/language.h"
#include "rules/personal_data.h"
#include "rules/secrets.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor {

namespace {
constexpr size_t MOST_PURPOSE_CHARS = 280;
constexpr size_t MOST_DOC_COMMENTS = 2;
constexpr size_t TITLE_LINES = 8; // a passage's own heading stands among the first

constexpr std::string_view CODE_EXTENSIONS[] = {".rs", ".ts", ".tsx", ".js", ".jsx", ".py", ".go", ".java", ".cs", ".c",
    ".cpp", ".cc", ".h", ".hpp", ".rb", ".php", ".swift", ".kt", ".sql", ".sh", ".ps1"};
constexpr std::string_view CODE_WORDS[] = {"fn ", "def ", "function ", "pub struct "};
constexpr std::string_view DOC_COMMENT_MARKS[] = {"///", "//!", "/**", "* ", "# "};

struct DefinitionPrefix {
    std::string_view prefix;
    std::string_view label;
};
constexpr DefinitionPrefix DEFINITION_PREFIXES[] = {
    {"pub async fn ", "Function"},
    {"pub(crate) fn ", "Function"},
    {"async fn ", "Function"},
    {"pub fn ", "Function"},
    {"fn ", "Function"},
    {"export default async function ", "Function"},
    {"export async function ", "Function"},
    {"export default function ", "Function"},
    {"export function ", "Function"},
    {"async function ", "Function"},
    {"function ", "Function"},
    {"async def ", "Function"},
    {"def ", "Function"},
    {"func ", "Function"},
    {"pub struct ", "Struct"},
    {"struct ", "Struct"},
    {"pub enum ", "Enum"},
    {"enum ", "Enum"},
    {"pub trait ", "Trait"},
    {"trait ", "Trait"},
    {"export default class ", "Class"},
    {"export class ", "Class"},
    {"pub class ", "Class"},
    {"public class ", "Class"},
    {"class ", "Class"},
    {"impl ", "Impl"},
    {"impl<", "Impl"},
};

// Phrases that say what a passage is about, each once whatever its case.
class Phrases {
public:
    bool add(std::string_view phrase)
    {
        std::string lowered = text::lower(phrase);
        if (is_one_of(lowered, m_lowered))
            return false;
        m_lowered.push_back(std::move(lowered));
        if (!m_joined.empty())
            m_joined += " | ";
        m_joined += phrase;
        return true;
    }
    std::string const& joined() const { return m_joined; }

private:
    std::vector<std::string> m_lowered;
    std::string m_joined;
};

void describe_prose(Phrases& phrases, std::string_view passage, std::string_view heading)
{
    if (!heading.empty())
        phrases.add(heading);
    for (size_t i = 0; i < TITLE_LINES && !passage.empty(); ++i) {
        size_t const end = std::min(passage.find('\n'), passage.size());
        std::string_view line = text::trim(passage.substr(0, end));
        line = text::trim(line.substr(std::min(line.find_first_not_of('#'), line.size())));
        if (line.size() >= 12 && line.size() <= 140 && phrases.add(line))
            return;
        passage.remove_prefix(std::min(end + 1, passage.size()));
    }
}

std::optional<CodeDefinition> definition_on(std::string_view line)
{
    for (DefinitionPrefix const& known : DEFINITION_PREFIXES) {
        if (!line.starts_with(known.prefix))
            continue;
        std::string_view const rest = line.substr(known.prefix.size());
        if (std::string_view const name = text::trim(rest.substr(0, rest.find_first_of("({:< "))); !name.empty())
            return CodeDefinition {known.label, std::string(name)};
    }
    return std::nullopt;
}

std::vector<CodeDefinition> definitions_on(std::vector<std::string_view> const& lines)
{
    std::vector<CodeDefinition> found;
    for (std::string_view const line : lines) {
        if (auto definition = definition_on(text::trim(line)))
            found.push_back(std::move(*definition));
        if (found.size() == MOST_NAMED_DEFINITIONS)
            break;
    }
    return found;
}

std::optional<std::string_view> doc_comment_on(std::string_view line)
{
    for (std::string_view const mark : DOC_COMMENT_MARKS) {
        if (!line.starts_with(mark))
            continue;
        line.remove_prefix(mark.size());
        while (line.ends_with("*/"))
            line.remove_suffix(2);
        line = text::trim(line);
        if (line.size() > 7)
            return line;
        break;
    }
    return std::nullopt;
}

void describe_code(Phrases& phrases, std::string_view code, std::vector<CodeDefinition> const& known)
{
    std::vector<std::string_view> const lines = text::lines(code);
    for (CodeDefinition const& definition : known.empty() ? definitions_on(lines) : known) {
        std::string phrase = std::string(definition.label) + " " + definition.name;
        if (std::string const words = identifier_word_parts(definition.name); !words.empty())
            ((phrase += " (") += words) += ")";
        phrases.add(phrase);
    }
    size_t comments = 0;
    for (std::string_view const line : lines) {
        if (auto const comment = doc_comment_on(text::trim(line))) {
            phrases.add(*comment);
            if (++comments == MOST_DOC_COMMENTS)
                return;
        }
    }
}
} // namespace

ContextualText::ContextualText(std::string_view title, std::optional<std::string> const& project,
    std::string_view source, rules::PersonalData personal_data)
    : m_personal_data(personal_data)
    , m_title(rules::redact_phi(rules::redact_secrets(title), personal_data).text)
    , m_language(rules::language_for_path(source))
{
    m_start = "[Document: " + std::string(text::trim(m_title));
    if (project) {
        if (std::string const value = cleaned(*project); !value.empty() && value != "-")
            m_start += " | Project: " + value;
    }
    m_end = " | Source: " + cleaned(source) + "]\n";
    m_is_code =
        std::ranges::any_of(CODE_EXTENSIONS, [&](auto e) { return text::ends_with_ignoring_ascii_case(source, e); });
}

std::string ContextualText::cleaned(std::string_view value) const
{
    return std::string(text::trim(rules::redact_phi(rules::redact_secrets(value), m_personal_data).text));
}

bool ContextualText::reads_as_code(std::string_view passage) const
{
    return m_is_code || text::contains_any(passage, CODE_WORDS);
}

std::string ContextualText::of_passage(std::string_view passage, ExtractedSection const& section) const
{
    std::string result;
    result.reserve(m_start.size() + m_end.size() + passage.size() + 512);
    result += m_start;
    std::string const outer = cleaned(section.outer_headings);
    std::string const heading = cleaned(section.heading.value_or(""));
    if (!outer.empty() || !heading.empty())
        result += fmt::format(" | Section: {}{}{}", outer, outer.empty() || heading.empty() ? "" : " > ", heading);
    if (section.page)
        result += fmt::format(" | Page: {}", *section.page);
    result += m_end;
    result += passage;

    if (std::string const words = identifier_word_parts(m_title + " " + std::string(passage)); !words.empty())
        ((result += "\n[Identifiers: ") += words) += "]";

    Phrases phrases;
    if (reads_as_code(passage))
        describe_code(
            phrases, passage, section.definitions ? *section.definitions : name_definitions(passage, m_language));
    else
        describe_prose(phrases, passage, heading);
    if (std::string const purpose = cleaned(text::first_chars(phrases.joined(), MOST_PURPOSE_CHARS)); !purpose.empty())
        ((result += "\n[Purpose: ") += purpose) += "]";
    return result;
}

} // namespace vembra::ingestor
