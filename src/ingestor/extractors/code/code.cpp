#include "ingestor/extractors/code/code.h"

#include "base/text.h"
#include "formats/text_decoding.h"
#include "ingestor/code_structure.h"
#include "rules/language.h"
#include "rules/secrets.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors::code {

namespace {
constexpr size_t WINDOW_LINES = 50;
constexpr size_t WINDOW_SLACK = 15; // how far a window's end may move to a better place
constexpr size_t OVERLAP_LINES = 10;
constexpr size_t OVERLAP_SLACK = 5;
constexpr size_t WHOLE_FILE_LINES = 60; // no more than this stay in one piece
constexpr size_t LONGEST_DEFINITION = 90;
constexpr size_t LONG_GAP = 16;

constexpr std::string_view DEFINITION_PREFIXES[] = {"pub fn ", "async fn ", "pub async fn ", "pub(crate) fn ", "fn ",
    "def ", "async def ", "class ", "pub class ", "public class ", "private class ", "protected class ",
    "export class ", "export default class ", "abstract class ", "struct ", "pub struct ", "export struct ", "impl ",
    "impl<", "function ", "export function ", "export default function ", "async function ", "export async function ",
    "interface ", "export interface ", "public interface ", "trait ", "pub trait ", "enum ", "pub enum ",
    "export enum ", "public enum ", "type ", "pub type ", "export type ", "func ", "fun ", "proc ", "module ",
    "contract ", "resource ", "variable "};

enum class LineClass : uint8_t { Definition, IndentedDefinition, Blank, Other };

LineClass classify(std::string_view line)
{
    std::string_view const trimmed = text::trim(line);
    if (trimmed.empty())
        return LineClass::Blank;
    for (std::string_view const prefix : DEFINITION_PREFIXES) {
        if (trimmed.starts_with(prefix))
            return line[0] == ' ' || line[0] == '\t' ? LineClass::IndentedDefinition : LineClass::Definition;
    }
    return LineClass::Other;
}

std::string_view name_on(std::string_view definition_line)
{
    std::string_view const trimmed = text::trim(definition_line);
    return text::trim(trimmed.substr(0, trimmed.find_first_of("({:<")));
}

// Lines of a file that belong together. Ends are exclusive here and inclusive in headings.
struct Piece {
    size_t start;
    size_t end;
    std::string names;
};

class SourceFile {
public:
    explicit SourceFile(std::string_view code)
        : m_lines(text::lines(code))
    {
        std::ranges::transform(m_lines, std::back_inserter(m_classes), classify);
    }

    bool is_short() const { return fits(0, m_lines.size(), WHOLE_FILE_LINES); }

    Sections cut_along(std::vector<Definition> const& definitions)
    {
        m_definitions = &definitions;
        for (Piece const& piece : joined(pieces_along(definitions))) {
            if (fits(piece.start, piece.end, LONGEST_DEFINITION))
                add(piece.start, piece.end, piece.names);
            else
                cut_into_windows(piece);
        }
        return std::move(m_sections);
    }

    Sections cut_into_windows()
    {
        cut_into_windows({0, m_lines.size(), ""});
        return std::move(m_sections);
    }

private:
    std::string_view text(size_t start, size_t end) const
    {
        if (start >= end)
            return "";
        char const* const from = m_lines[start].data();
        return {from, size_t(m_lines[end - 1].data() + m_lines[end - 1].size() - from)};
    }

    bool is_blank(size_t start, size_t end) const { return text::trim(text(start, end)).empty(); }
    bool fits(size_t start, size_t end, size_t most_lines) const
    {
        return end - start <= most_lines && text(start, end).size() <= LONGEST_PASSAGE_BYTES;
    }

    // The outermost definitions that are short enough, wherever they stand: a namespace, an export or an #ifndef around
    // them says nothing about them, and of a long class the members tell more than the whole.
    std::vector<Piece> pieces_along(std::vector<Definition> const& definitions) const
    {
        std::vector<Piece> pieces;
        size_t cursor = 0;
        for (size_t i = 0; i < definitions.size(); ++i) {
            size_t const first = definitions[i].first_row;
            size_t const end = std::min(definitions[i].last_row + 1, m_lines.size());
            if (first < cursor)
                continue;
            // A comment belongs to what it stands above.
            bool const stands_apart = first - cursor >= LONG_GAP && !is_blank(cursor, first);
            size_t const start = stands_apart ? first : cursor;
            bool const holds_next =
                i + 1 < definitions.size() && definitions[i + 1].first_row > first && definitions[i + 1].last_row < end;
            if (holds_next && !fits(start, end, LONGEST_DEFINITION))
                continue;
            if (stands_apart)
                pieces.push_back({cursor, start, ""});
            cursor = behind_closing_lines(end);
            pieces.push_back({start, cursor, definitions[i].name.value_or("")});
        }
        pieces.push_back({cursor, m_lines.size(), ""});
        return pieces;
    }

    // "};", "} // namespace" and "#endif" belong to what they close.
    size_t behind_closing_lines(size_t end) const
    {
        for (size_t row = end; row < m_lines.size(); ++row) {
            std::string_view const line = text::trim(m_lines[row]);
            if (!line.empty() && bracket_balance(line) >= 0 && !line.starts_with("#endif"))
                break;
            if (!line.empty())
                end = row + 1;
        }
        return end;
    }

    // Neighbours of a few lines share a section.
    static std::vector<Piece> joined(std::vector<Piece> const& pieces)
    {
        std::vector<Piece> result;
        for (Piece const& piece : pieces) {
            if (result.empty() || piece.end - result.back().start > LONG_GAP) {
                result.push_back(piece);
                continue;
            }
            result.back().end = piece.end;
            if (!piece.names.empty())
                (result.back().names += result.back().names.empty() ? "" : ", ") += piece.names;
        }
        return result;
    }

    void add(size_t start, size_t end, std::string_view names)
    {
        if (is_blank(start, end))
            return;
        std::string heading = fmt::format("Lines {}\u2013{}", start + 1, end);
        if (!names.empty())
            heading += fmt::format(" ({})", names);
        m_sections.push_back({.heading = std::move(heading),
            .text = std::string(text(start, end)),
            .definitions = definitions_within(start, end)});
    }

    std::optional<std::vector<CodeDefinition>> definitions_within(size_t start, size_t end) const
    {
        if (!m_definitions)
            return std::nullopt;
        std::vector<CodeDefinition> names;
        auto const first = std::ranges::lower_bound(*m_definitions, start, {}, &Definition::first_row);
        for (auto at = first; at != m_definitions->end() && at->first_row < end; ++at) {
            if (names.size() == MOST_NAMED_DEFINITIONS)
                break;
            names.push_back(named(*at));
        }
        return names;
    }

    void cut_into_windows(Piece const& piece)
    {
        for (size_t start = piece.start; start < piece.end;) {
            size_t const end = window_end(start, piece.end);
            add(start, end, piece.names.empty() ? name_within(start, end) : piece.names);
            if (end == piece.end)
                break;
            start = next_start(start, end);
        }
    }

    std::string_view name_within(size_t start, size_t end) const
    {
        for (LineClass const wanted : {LineClass::Definition, LineClass::IndentedDefinition}) {
            auto const first = m_classes.begin() + ptrdiff_t(start);
            auto const last = m_classes.begin() + ptrdiff_t(end);
            if (auto const found = std::find(first, last, wanted); found != last)
                return name_on(m_lines[size_t(found - m_classes.begin())]);
        }
        return "";
    }

    // The line from `first` to `last` that is nearest to `target` among those that suit; the earlier of two equals.
    template <typename Suits>
    static std::optional<size_t> nearest(size_t target, size_t first, size_t last, Suits&& suits)
    {
        std::optional<size_t> best;
        auto const distance = [&](size_t line) { return line > target ? line - target : target - line; };
        for (size_t line = first; line <= last; ++line) {
            if (suits(line) && (!best || distance(line) < distance(*best)))
                best = line;
        }
        return best;
    }

    size_t window_end(size_t start, size_t piece_end) const
    {
        if (fits(start, piece_end, WHOLE_FILE_LINES))
            return piece_end;
        size_t limit = start + 1; // behind the last line that a passage has room for
        while (limit < piece_end && fits(start, limit + 1, LONGEST_DEFINITION))
            ++limit;
        size_t const target = std::min(start + WINDOW_LINES, limit);
        size_t const slack = std::min(WINDOW_SLACK, (target - start) / 3);
        auto const nearest_of = [&](LineClass wanted) {
            return nearest(target, target - slack, std::min(limit - 1, target + slack),
                [&](size_t line) { return m_classes[line] == wanted; });
        };
        size_t end = target;
        if (auto const definition = nearest_of(LineClass::Definition))
            end = *definition;
        else if (auto const blank = nearest_of(LineClass::Blank))
            end = *blank + 1;
        else if (auto const indented = nearest_of(LineClass::IndentedDefinition))
            end = *indented;
        return end_of_block(start, std::max(end, start + 1), limit);
    }

    // A window that would stop inside a brace block goes on to the block's end, if that isn't far away.
    size_t end_of_block(size_t start, size_t end, size_t limit) const
    {
        int depth = 0;
        size_t definition = start;
        for (size_t line = start; line < end; ++line) {
            depth = std::max(0, depth + bracket_balance(m_lines[line]));
            if (m_classes[line] == LineClass::Definition)
                definition = line;
        }
        limit = std::min(limit, definition + LONGEST_DEFINITION);
        size_t extended = end;
        while (depth > 0 && extended < limit)
            depth = std::max(0, depth + bracket_balance(m_lines[extended++]));
        return depth == 0 ? extended : end;
    }

    // Windows overlap by about ten lines, from a definition or the start of a paragraph on.
    size_t next_start(size_t start, size_t end) const
    {
        size_t const overlap = std::min(OVERLAP_LINES, (end - start) / 3);
        size_t const slack = std::min(OVERLAP_SLACK, overlap / 2);
        size_t const target = end - overlap;
        size_t const first = std::max(target - slack, start + 1);
        size_t const last = std::min(end - 1, target + slack);
        auto next = nearest(target, first, last, [&](size_t line) { return m_classes[line] == LineClass::Definition; });
        if (!next) {
            next = nearest(target, first, last, [&](size_t line) {
                return m_classes[line - 1] == LineClass::Blank && m_classes[line] != LineClass::Blank;
            });
        }
        size_t const chosen = next.value_or(target);
        return chosen > start ? chosen : end;
    }

    std::vector<std::string_view> m_lines;
    std::vector<LineClass> m_classes;
    std::vector<Definition> const* m_definitions = nullptr; // when the file was cut along them
    Sections m_sections;
};
} // namespace

// Line numbers must stay those of the file, so each line is cleaned by itself.
static std::string clean_lines(std::string_view source)
{
    std::string result;
    result.reserve(source.size());
    while (!source.empty()) {
        size_t const end = std::min(source.find_first_of("\r\n"), source.size());
        result += formats::clean_text(source.substr(0, end));
        source.remove_prefix(end);
        if (source.empty())
            break;
        result += '\n';
        source.remove_prefix(source.starts_with("\r\n") ? 2 : 1);
    }
    return result;
}

Sections chunk_source_code(ByteView file, std::string_view path)
{
    return chunk_source_text(rules::redact_secrets(clean_lines(formats::decode_text(file).text)), path);
}

// Headers of C++ are called like those of C.
static std::optional<std::string_view> language_of(std::string_view code, std::string_view path)
{
    bool const is_cpp =
        path.ends_with(".h") && text::contains_any(code, {"namespace ", "class ", "template <", "template<"});
    return is_cpp ? "C++" : rules::language_for_path(path);
}

Sections chunk_source_text(std::string_view code, std::string_view path)
{
    SourceFile file(code);
    if (!file.is_short()) {
        if (auto const definitions = collect_definitions(code, language_of(code, path)))
            return file.cut_along(*definitions);
    }
    return file.cut_into_windows();
}

} // namespace vembra::ingestor::extractors::code
