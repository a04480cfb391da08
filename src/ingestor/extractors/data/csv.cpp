#include "ingestor/extractors/data/csv.h"

#include "base/text.h"
#include "formats/text_decoding.h"
#include "rules/secrets.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors::csv {

namespace {

using Record = std::vector<std::string>;

constexpr std::string_view DELIMITERS = ",;\t|";
constexpr size_t SNIFFED_LINES = 10;
constexpr size_t SECTION_BYTES = 1'000;
constexpr size_t LARGE_TABLE_ROWS = 501;
constexpr size_t LARGE_TABLE_SECTION_BYTES = 3'200;
constexpr size_t MAX_FIELDS = 16'384; // in a row, as many as a spreadsheet has columns; the last takes the rest
// Under a header of megabytes, repeating it would fill the memory.
constexpr size_t MAX_REPEATED_HEADER_BYTES = 67'108'864;

class Parser {
public:
    explicit Parser(char delimiter)
        : m_delimiter(delimiter)
    {
    }

    // Hands on one record after the other.
    template <typename Each> void parse(std::string_view text, Each&& each)
    {
        for (size_t i = 0; i < text.size(); ++i) {
            char const c = text[i];
            bool const is_line_end = c == '\n' || c == '\r';
            if (m_in_quotes) {
                if (c == '"' && text.substr(i + 1).starts_with('"')) {
                    m_field += '"';
                    ++i;
                } else if (c == '"') {
                    m_in_quotes = false;
                } else if (!is_line_end) {
                    m_field += c;
                } else if (!m_field.ends_with(' ')) {
                    m_field += ' ';
                }
            } else if (c == '"' && text::trim(m_field).empty()) { // many write a blank behind the comma
                m_field.clear();
                m_in_quotes = true;
            } else if (c == m_delimiter && m_record.size() + 1 < MAX_FIELDS) {
                end_field();
            } else if (is_line_end) {
                i += c == '\r' && text.substr(i + 1).starts_with('\n');
                end_record(each);
            } else {
                m_field += c;
            }
        }
        if (!m_field.empty() || !m_record.empty())
            end_record(each);
    }

private:
    void end_field()
    {
        m_record.emplace_back(text::trim(m_field));
        m_field.clear();
    }

    template <typename Each> void end_record(Each&& each)
    {
        end_field();
        if (std::any_of(m_record.begin(), m_record.end(), [](auto const& field) { return !field.empty(); }))
            each(m_record);
        m_record.clear();
    }

    char m_delimiter;
    bool m_in_quotes = false;
    std::string m_field;
    Record m_record;
};

// "-12.5%", "+$1,000.00" and "- 5" are amounts, whatever sign they begin with.
bool is_number(std::string_view cell)
{
    if (cell.starts_with('+') || cell.starts_with('-'))
        cell.remove_prefix(1);
    for (bool found = true; found;) {
        found = false;
        for (std::string_view currency : {"$", "€", "£", "¥"}) {
            if (cell.starts_with(currency)) {
                cell.remove_prefix(currency.size());
                found = true;
            }
        }
    }
    cell = text::trim(cell);
    return !cell.empty() && (text::is_ascii_digit(cell.front()) || cell.front() == '.')
        && cell.find_first_not_of("0123456789+,-.Ee%") == cell.npos;
}

// Lists within a cell are read more easily with blanks between their items.
std::string spaced_list(std::string cell)
{
    std::vector<std::string_view> items = text::split(cell, ";");
    for (std::string_view& item : items)
        item = text::trim(item);
    std::erase(items, "");
    return items.size() >= 2 ? text::join(items, "; ") : cell;
}

std::string data_cell(std::string_view cell, char delimiter)
{
    std::string marked = mark_formula_cell(cell);
    bool const may_be_list = delimiter != ';' && text::contains(marked, ';') && !marked.starts_with("'[formula]");
    return may_be_list ? spaced_list(std::move(marked)) : marked;
}

std::string row_line(Record const& record, char delimiter)
{
    std::string line;
    for (std::string const& cell : record) {
        if (&cell != &record.front())
            line += delimiter;
        if (text::contains(cell, delimiter) || text::contains(cell, '"'))
            ((line += '"') += text::replace_all(cell, "\"", "\"\"")) += '"';
        else
            line += cell;
    }
    return line;
}

Sections pack_rows(std::string_view rows, size_t count)
{
    size_t const budget = count >= LARGE_TABLE_ROWS ? LARGE_TABLE_SECTION_BYTES : SECTION_BYTES;
    std::string_view const header = rows.substr(0, rows.find('\n'));
    Sections sections;
    std::string buffer;
    size_t first = 1;
    size_t number = 0;
    size_t header_bytes_left = MAX_REPEATED_HEADER_BYTES;
    auto const flush = [&] {
        std::string_view const text = text::trim(buffer);
        if (!text.empty())
            sections.push_back({fmt::format("Rows {}–{}", first, number), std::string(text)});
        buffer.clear();
    };
    for (std::string_view const row : text::each_line(rows)) {
        if (!buffer.empty() && buffer.size() + row.size() > budget) {
            flush();
            first = number + 1;
            if (header.size() <= header_bytes_left) {
                buffer = header;
                header_bytes_left -= buffer.size();
            }
        }
        if (!buffer.empty() && !buffer.ends_with('\n'))
            buffer += '\n';
        buffer += row;
        ++number;
    }
    flush();
    return sections;
}

} // namespace

Sections extract_delimited_text(ByteView bytes)
{
    std::string const text = rules::redact_secrets(formats::read_text(bytes));
    char const delimiter = detect_delimiter(text);
    std::string rows;
    size_t count = 0;
    Parser(delimiter).parse(text, [&](Record& record) {
        if (count++ > 0) {
            for (std::string& cell : record)
                cell = data_cell(cell, delimiter);
        }
        (rows += row_line(record, delimiter)) += '\n';
    });
    return pack_rows(rows, count);
}

char detect_delimiter(std::string_view text)
{
    std::vector<std::string_view> lines;
    while (!text.empty() && lines.size() < SNIFFED_LINES) {
        std::string_view const line = text.substr(0, text.find('\n'));
        if (!text::trim(line).empty())
            lines.push_back(line);
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    char best = DELIMITERS.front();
    size_t best_count = 0;
    for (char candidate : DELIMITERS) {
        size_t count = 0;
        for (std::string_view line : lines) {
            bool in_quotes = false;
            for (char c : line) {
                in_quotes ^= c == '"';
                count += c == candidate && !in_quotes;
            }
        }
        if (count > best_count) {
            best = candidate;
            best_count = count;
        }
    }
    return best;
}

std::string mark_formula_cell(std::string_view cell)
{
    cell = text::trim(cell);
    bool is_formula = cell.starts_with('=');
    if (!cell.empty() && text::contains("+-@", cell.front()) && !is_number(cell)) {
        std::string_view const rest = text::trim_start(cell.substr(1));
        is_formula =
            !rest.empty() && (text::is_ascii_letter(rest.front()) || rest.front() == '(' || rest.front() == '=');
    }
    return (is_formula ? "'[formula] " : "") + std::string(cell);
}

} // namespace vembra::ingestor::extractors::csv
