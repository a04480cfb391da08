#include "ingestor/extractors/writing/bibliography.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/text_decoding.h"
#include "ingestor/sections.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors::writers_academic {

namespace {
struct RisLabel {
    std::string_view tags;
    std::string_view label;
};
constexpr RisLabel RIS_LABELS[] = {{"TI T1", "Title: "}, {"PY Y1", "Year: "}, {"JO JF T2", "Venue: "}, {"DO", "DOI: "},
    {"AB", "Abstract: "}, {"KW", "Keyword: "}};

class RisReader {
public:
    std::vector<std::string> read(std::string_view text)
    {
        constexpr size_t TAG = 2, VALUE = 6;
        for (std::string_view line : text::each_line(text)) {
            line = text::trim(line);
            if (line == "ER  -")
                end_reference();
            else if (line.size() >= VALUE && line.substr(TAG, 4) == "  - ")
                read_field(line.substr(0, TAG), text::trim(line.substr(VALUE)));
        }
        if (!m_lines.empty())
            end_reference();
        return std::move(m_references);
    }

private:
    void read_field(std::string_view tag, std::string_view value)
    {
        if (tag == "TY") {
            m_lines = {"Reference Type: " + std::string(value)};
            m_authors.clear();
        } else if (tag == "AU" || tag == "A1") {
            m_authors.emplace_back(value);
        } else if (tag == "ER") {
            end_reference();
        } else {
            for (RisLabel const& row : RIS_LABELS) {
                if (text::contains(row.tags, tag))
                    m_lines.push_back(std::string(row.label) + std::string(value));
            }
        }
    }

    void end_reference()
    {
        if (!m_authors.empty())
            m_lines.insert(
                m_lines.begin() + !m_lines.empty(), "Authors: " + text::join(std::exchange(m_authors, {}), "; "));
        if (!m_lines.empty())
            m_references.push_back(text::join(std::exchange(m_lines, {}), "\n"));
    }

    std::vector<std::string> m_references;
    std::vector<std::string> m_lines;
    std::vector<std::string> m_authors;
};

// "{\"u}" and "\'e": the accent follows the letter as a character of its own, and cleaning joins the two.
std::string without_latex(std::string_view value)
{
    constexpr std::pair<char, std::string_view> ACCENTS[] = {{'`', "\u0300"}, {'\'', "\u0301"}, {'^', "\u0302"},
        {'~', "\u0303"}, {'=', "\u0304"}, {'.', "\u0307"}, {'"', "\u0308"}};
    std::string result;
    std::string_view accent;
    for (size_t i = 0; i < value.size(); ++i) {
        char const next = value[i] == '\\' && i + 1 < value.size() ? value[i + 1] : '\0';
        auto const known = std::ranges::find(ACCENTS, next, [](auto const& row) { return row.first; });
        if (known != std::end(ACCENTS)) {
            accent = known->second;
            ++i;
        } else if (next == '&' || next == '%' || next == '_' || next == '$' || next == '#') {
            result += value[++i];
        } else if (value[i] != '{' && value[i] != '}') {
            result += value[i];
            if (text::is_ascii_letter(value[i]))
                result += std::exchange(accent, {});
        }
    }
    return text::collapse_white_space(formats::clean_text(result));
}

// The text up to the next comma that stands outside of braces and quotes.
std::string_view next_field(std::string_view& rest)
{
    size_t depth = 0;
    bool in_quotes = false;
    size_t at = 0;
    for (; at < rest.size() && (depth > 0 || in_quotes || rest[at] != ','); ++at) {
        bool const is_escaped = at > 0 && rest[at - 1] == '\\';
        depth += rest[at] == '{';
        depth -= rest[at] == '}' && depth > 0;
        in_quotes ^= rest[at] == '"' && depth == 0 && !is_escaped;
    }
    std::string_view const field = rest.substr(0, at);
    rest.remove_prefix(std::min(at + 1, rest.size()));
    return field;
}

// What stands between a brace and the one that closes it.
std::string_view in_braces(std::string_view text)
{
    size_t depth = 1;
    for (size_t at = 0; at < text.size(); ++at) {
        depth += text[at] == '{';
        depth -= text[at] == '}';
        if (depth == 0)
            return text.substr(0, at);
    }
    return text;
}

std::vector<std::string> read_bibtex(std::string_view text)
{
    constexpr std::string_view SHOWN[] = {"title", "author", "year", "journal", "booktitle", "doi", "abstract"};
    std::vector<std::string> references;
    for (size_t at = text.find('@'); at != text.npos; at = text.find('@')) {
        size_t const brace = text.find('{', at);
        if (brace == text.npos)
            break;
        std::string const type = text::lower(text::trim(text.substr(at + 1, brace - at - 1)));
        std::string_view fields = in_braces(text.substr(brace + 1));
        text.remove_prefix(brace + 1 + fields.size());
        if (is_one_of(type, {"comment", "preamble", "string"}))
            continue;
        std::vector<std::string> lines {fmt::format("Citation [{}]: {}", type, text::trim(next_field(fields)))};
        while (!fields.empty()) {
            std::string_view const field = next_field(fields);
            size_t const sign = std::min(field.find('='), field.size());
            std::string const name = text::lower(text::trim(field.substr(0, sign)));
            std::string const value =
                without_latex(text::trim_chars(text::trim(field.substr(std::min(sign + 1, field.size()))), "\""));
            if (is_one_of(name, SHOWN) && !value.empty())
                lines.push_back(name + ": " + value);
        }
        if (lines.size() > 1)
            references.push_back(text::join(lines, "\n"));
    }
    return references;
}
} // namespace

Sections extract_bibliography(ByteView file)
{
    std::string const text = formats::read_text(file);
    bool const is_ris = text::trim_start(text).starts_with("TY  - ") || text::contains(text, "\nTY  - ");
    return is_ris ? pack_titled_blocks(RisReader().read(text), "RIS Bibliography")
                  : pack_titled_blocks(read_bibtex(text), "BibTeX References");
}

} // namespace vembra::ingestor::extractors::writers_academic
