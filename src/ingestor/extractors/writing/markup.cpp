#include "ingestor/extractors/writing/markup.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/writing/markdown.h"
#include "ingestor/format_detector.h"

#include <algorithm>

namespace vembra::ingestor::extractors::markup {

namespace {
// Puts the lines of the result together.
class Lines {
public:
    void add(std::string_view line) { (m_text += line) += '\n'; }
    void add_heading(size_t level, std::string_view title)
    {
        add(std::string(level, '#') + " " + std::string(text::trim(title)));
    }
    std::string take() { return std::move(m_text); }

private:
    std::string m_text;
};

size_t run_length(std::string_view line, char c)
{
    return std::min(line.find_first_not_of(c), line.size());
}

// "== Title" and "** Title"
bool add_marked_heading(Lines& lines, std::string_view line, char mark)
{
    size_t const level = run_length(line, mark);
    if (level < 1 || level > 6 || !line.substr(level).starts_with(' '))
        return false;
    lines.add_heading(level, line.substr(level));
    return true;
}

// What stands behind "\begin{…}" in its line may be the first item of a list or the title of a slide.
std::string without_environments(std::string_view line)
{
    static Pattern const table(R"(\\begin\{(?:tabular[xy*]?|longtable|array|minipage)\}.*)");
    static Pattern const any(R"(\\(?:begin|end)\{[^}]*\}(?:\[[^\]]*\])?)");
    return any.replace_all(table.replace_all(line, ""), "");
}

std::string without_commands(std::string_view line)
{
    static Pattern const sectioning(R"(\\(part|chapter|section|subsection|subsubsection)\*?\{([^}]*)\})");
    static Pattern const inlined(R"(\\(?:textbf|textit|emph|texttt|underline|title|author)\{([^}]*)\})");
    std::string text = sectioning.replace_all(line, [](Pattern::Match const& match) {
        std::string const marks = match[1] == "subsection" ? "##" : match[1] == "subsubsection" ? "###" : "#";
        return "\n" + marks + " " + std::string(text::trim(match[2])) + "\n";
    });
    text = inlined.replace_all(text, [](Pattern::Match const& match) { return std::string(match[1]); });
    std::string const items = text::replace_all(text, "\\item ", "- ");
    return text::replace_all(text::replace_all(items, "\\item", "- "), "\\\\", "\n");
}

std::string convert_latex(std::string_view text)
{
    constexpr std::string_view BEGIN = "\\begin{document}", END = "\\end{document}";
    static Pattern const names(R"(^\\(?:title|author)\{([^}]*)\})");
    Lines lines;
    bool in_body = !text::contains(text, BEGIN);
    for (std::string_view line : text::each_line(text)) {
        size_t comment = line.find('%');
        while (comment != line.npos && comment > 0 && line[comment - 1] == '\\')
            comment = line.find('%', comment + 1);
        line = line.substr(0, comment);
        line = text::trim(line);
        if (line.empty()) {
            lines.add("");
            continue;
        }
        if (size_t const begin = line.find(BEGIN); begin != line.npos) {
            line = text::trim(line.substr(begin + BEGIN.size()));
            in_body = true;
        }
        size_t const end = line.find(END);
        line = text::trim(line.substr(0, end));
        if (!in_body) {
            if (auto const name = names.find(line))
                lines.add(text::trim((*name)[1]));
        } else if (line.starts_with("\\begin{abstract}")) {
            lines.add_heading(2, "Abstract");
        } else if (!text::starts_with_any(line, {"\\usepackage", "\\documentclass"})) {
            std::string const plain = without_commands(without_environments(line));
            for (std::string_view const piece : text::each_line(plain)) {
                if (!text::trim(piece).empty())
                    lines.add(text::trim(piece));
            }
        }
        if (end != line.npos && in_body)
            break;
    }
    return lines.take();
}

std::string convert_rst(std::string_view text)
{
    Lines lines;
    std::optional<std::string_view> above;
    for (std::string_view const line : text::each_line(text)) {
        std::string_view const trimmed = text::trim(line);
        bool const is_underline = trimmed.size() >= 3 && trimmed.find_first_not_of("+-=^~") == trimmed.npos;
        if (above && !above->empty() && is_underline) {
            lines.add_heading(trimmed.front() == '=' ? 1 : trimmed.front() == '-' ? 2 : 3, *above);
            above.reset();
            continue;
        }
        if (above)
            lines.add(*above);
        above.reset();
        if (!trimmed.starts_with(".. "))
            above = text::trim_end(line);
    }
    if (above)
        lines.add(*above);
    return lines.take();
}

std::string convert_asciidoc(std::string_view text)
{
    Lines lines;
    bool is_literal = false;
    for (std::string_view const line : text::each_line(text)) {
        std::string_view const trimmed = text::trim(line);
        if (trimmed == "----") {
            lines.add("```");
            is_literal = !is_literal;
        } else if (is_literal || !add_marked_heading(lines, trimmed, '=')) {
            lines.add(line);
        }
    }
    return lines.take();
}

std::string convert_org(std::string_view text)
{
    constexpr std::string_view TITLE = "#+title:";
    Lines lines;
    bool in_drawer = false;
    for (std::string_view const line : text::each_line(text)) {
        std::string_view const trimmed = text::trim(line);
        std::string const lowered = text::ascii_lower(trimmed);
        if (lowered == ":properties:" || lowered == ":end:" || in_drawer)
            in_drawer = lowered == ":properties:" || (in_drawer && lowered != ":end:");
        else if (is_one_of(lowered, {"#+begin_src", "#+end_src"}) || lowered.starts_with("#+begin_src "))
            lines.add("```");
        else if (lowered.starts_with(TITLE))
            lines.add_heading(1, trimmed.substr(TITLE.size()));
        else if (!add_marked_heading(lines, trimmed, '*'))
            lines.add(line);
    }
    return lines.take();
}

struct Converter {
    std::string_view extension;
    std::string (*convert)(std::string_view);
};
constexpr Converter CONVERTERS[] = {
    {"", convert_latex},
    {"tex", convert_latex},
    {"rst", convert_rst},
    {"adoc", convert_asciidoc},
    {"org", convert_org},
};

// Long documents are full of short sections. Several of them make one, under the first heading.
Sections merge_small_sections(Sections sections)
{
    constexpr size_t ENOUGH_BYTES = 1'200;
    Sections merged;
    for (ExtractedSection& section : sections) {
        if (merged.empty() || merged.back().text.size() >= ENOUGH_BYTES
            || merged.back().text.size() + 2 + section.text.size() > LONGEST_PASSAGE_BYTES)
            merged.push_back(std::move(section));
        else
            (merged.back().text += "\n\n") += section.text;
    }
    return merged;
}
} // namespace

Sections extract_rich_markup(ByteView file, std::string_view path)
{
    constexpr size_t FEW_SECTIONS = 16;
    std::string text = formats::read_text(file);
    auto const converter = std::ranges::find(CONVERTERS, format_detector::extension_of(path), &Converter::extension);
    if (converter != std::end(CONVERTERS))
        text = converter->convert(text);
    Sections sections = markdown::extract_markdown(text);
    return sections.size() > FEW_SECTIONS ? merge_small_sections(std::move(sections)) : sections;
}

} // namespace vembra::ingestor::extractors::markup
