#include "ingestor/extractors/office/xlsx.h"

#include "base/text.h"
#include "formats/xml_reader.h"
#include "formats/zip.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/extractors/office/xlsx_numbers.h"

#include <fmt/format.h>
#include <map>
#include <span>

namespace vembra::ingestor::extractors::xlsx {

using formats::XmlReader;

namespace {

constexpr size_t LAST_COLUMN = 255;
constexpr size_t LINES_PER_SECTION = 35;
// A small file can name one long text a million times.
constexpr size_t MAX_TEXT_BYTES = 67'108'864;
constexpr size_t LINE_COST = 16; // what a short line takes beside its text

template <typename Number> std::optional<Number> number_attribute(XmlReader const& xml, std::string_view name)
{
    return text::number<Number>(xml.xml_attribute_value(name).value_or(""));
}

// A part of the workbook. Its elements may have any prefix.
class Part : public XmlReader {
public:
    explicit Part(std::string_view text)
        : XmlReader(text, Prefixes::Dropped)
    {
    }
};

// Characters that XML can't hold are written as "_x000D_".
std::string unescape_characters(std::string_view text)
{
    constexpr size_t LENGTH = 7;
    std::string result;
    for (size_t at; (at = text.find("_x")) != text.npos;) {
        auto const c = formats::character_of_reference(text.substr(at + 1, LENGTH - 2));
        bool const is_escape = c && text.size() >= at + LENGTH && text[at + LENGTH - 1] == '_';
        result += text.substr(0, at);
        if (is_escape)
            text::append(result, *c);
        else
            result += '_';
        text.remove_prefix(at + (is_escape ? LENGTH : 1));
    }
    return result.append(text);
}

// The texts that cells name by their numbers, one behind the other: there may be millions.
class SharedStrings {
public:
    explicit SharedStrings(std::string_view part)
    {
        std::string text;
        for (Part xml(part); xml.next();) {
            if (xml.is_start("rPh")) // how the text is pronounced
                xml.skip_element();
            else if (xml.is_text_of("t"))
                text += xml.text().value_or("");
            else if (xml.is_end("si")) {
                m_texts += text::trim(unescape_characters(text));
                text.clear();
                m_ends.push_back(uint32_t(m_texts.size()));
            }
        }
    }

    std::string_view at(size_t index) const
    {
        if (index >= m_ends.size())
            return "";
        size_t const begin = index == 0 ? 0 : m_ends[index - 1];
        return std::string_view(m_texts).substr(begin, m_ends[index] - begin);
    }

private:
    std::string m_texts;
    std::vector<uint32_t> m_ends;
};

// What each cell format makes of a number.
std::vector<NumberFormat> read_number_formats(std::string_view part)
{
    std::map<uint32_t, NumberFormat> custom;
    std::vector<NumberFormat> styles;
    bool in_cell_formats = false;
    for (Part xml(part); xml.next();) {
        if (xml.opens("numFmt")) {
            auto const code = formats::unescape_xml(xml.xml_attribute_value("formatCode").value_or(""));
            if (auto const id = number_attribute<uint32_t>(xml, "numFmtId"); id && code)
                custom[*id] = read_format_code(*code);
        } else if (xml.is_start("cellXfs") || xml.is_end("cellXfs")) {
            in_cell_formats = xml.event() == XmlReader::Event::Start;
        } else if (xml.opens("xf") && in_cell_formats) {
            uint32_t const id = number_attribute<uint32_t>(xml, "numFmtId").value_or(0);
            styles.push_back(custom.contains(id) ? custom[id] : built_in_format(id));
        }
    }
    return styles;
}

std::map<std::string, std::string, std::less<>> read_relationships(std::string_view part)
{
    std::map<std::string, std::string, std::less<>> paths;
    for (Part xml(part); xml.next();) {
        auto const id = xml.xml_attribute_value("Id");
        auto const target = xml.xml_attribute_value("Target");
        if (!xml.opens() || xml.name() != "Relationship" || !id || !target)
            continue;
        std::string const path(target->starts_with('/') ? target->substr(1) : *target);
        paths[std::string(*id)] = target->starts_with('/') || target->starts_with("xl/") ? path : "xl/" + path;
    }
    return paths;
}

struct SheetEntry {
    std::string name = "Sheet1";
    std::string path = "xl/worksheets/sheet1.xml";
    std::string fallback_path = "xl/worksheets/sheet1.xml";
};
struct Workbook {
    std::vector<SheetEntry> sheets;
    SharedStrings shared_strings;
    std::vector<NumberFormat> number_formats; // by a cell's style
    bool counts_from_1904 = false;
    size_t text_bytes_left = MAX_TEXT_BYTES;
};

SheetEntry read_sheet_entry(
    XmlReader const& xml, size_t position, std::map<std::string, std::string, std::less<>> const& paths)
{
    std::string_view relationship;
    for (XmlReader::Attribute const& attribute : xml.attributes()) {
        if (attribute.name.ends_with(":id"))
            relationship = attribute.value;
    }
    uint32_t const number = number_attribute<uint32_t>(xml, "sheetId").value_or(uint32_t(position));
    SheetEntry sheet {.name = xml.attribute_text("name")};
    sheet.path = sheet.fallback_path = fmt::format("xl/worksheets/sheet{}.xml", number);
    if (auto const path = paths.find(relationship); path != paths.end())
        sheet.path = path->second;
    return sheet;
}

Workbook read_workbook(formats::ZipArchive& archive)
{
    Workbook workbook {.shared_strings = SharedStrings(read_part(archive, "xl/sharedStrings.xml")),
        .number_formats = read_number_formats(read_part(archive, "xl/styles.xml"))};
    auto const paths = read_relationships(read_part(archive, "xl/_rels/workbook.xml.rels"));
    std::string const part = read_part(archive, "xl/workbook.xml");
    for (Part xml(part); xml.next();) {
        if (xml.opens("workbookPr")) {
            if (auto const value = xml.xml_attribute_value("date1904"))
                workbook.counts_from_1904 = *value == "1" || text::equals_ignoring_ascii_case(*value, "true");
        } else if (xml.opens("sheet")) {
            if (xml.xml_attribute_value("name"))
                workbook.sheets.push_back(read_sheet_entry(xml, workbook.sheets.size() + 1, paths));
        }
    }
    if (workbook.sheets.empty())
        workbook.sheets.emplace_back();
    return workbook;
}

class Sheet {
public:
    Sheet(Workbook& workbook, std::string_view part)
        : m_workbook(workbook)
        , m_xml(part)
    {
    }

    std::vector<std::string> read_lines()
    {
        while (m_xml.next() && m_workbook.text_bytes_left > 0) {
            switch (m_xml.event()) {
            case XmlReader::Event::Start:
                start(m_xml.name());
                break;
            case XmlReader::Event::End:
                end(m_xml.name());
                break;
            case XmlReader::Event::Text:
                if (m_in_value)
                    m_value += m_xml.text().value_or("");
                break;
            case XmlReader::Event::Empty:
                if (m_xml.name() == "mergeCell")
                    spread_header_label(m_xml.xml_attribute_value("ref").value_or(""));
                break;
            }
        }
        std::vector<std::string> lines;
        add_line(lines, m_header);
        std::move(m_lines.begin(), m_lines.end(), std::back_inserter(lines));
        return lines;
    }

private:
    void start(std::string_view name)
    {
        if (name == "row") {
            m_row.clear();
        } else if (name == "c") {
            m_value.clear();
            m_column = column_index(m_xml.xml_attribute_value("r").value_or(""));
            m_style = number_attribute<size_t>(m_xml, "s");
            m_type = m_xml.xml_attribute_value("t").value_or("");
        } else if (name == "v" || name == "t" || name == "is") {
            ++m_in_value;
        } else if (name == "rPh") {
            m_xml.skip_element();
        }
    }

    void end(std::string_view name)
    {
        if (name == "v" || name == "t" || name == "is") {
            m_in_value -= m_in_value > 0;
        } else if (name == "c") {
            // Cells beyond the last counted column follow each other.
            size_t const column =
                m_column == LAST_COLUMN || !m_column ? std::max(m_row.size(), m_column.value_or(0)) : *m_column;
            if (m_row.size() <= column)
                m_row.resize(column + 1);
            m_row[column] = cell_text(text::trim(m_value));
        } else if (name == "row") {
            bool const is_empty =
                std::all_of(m_row.begin(), m_row.end(), [](std::string const& cell) { return cell.empty(); });
            if (is_empty)
                return;
            // The first row is kept apart, because the labels that it merges are told only after all rows.
            if (m_header.empty())
                m_header = std::move(m_row);
            else
                add_line(m_lines, m_row);
            m_row.clear();
        }
    }

    std::string cell_text(std::string_view value) const
    {
        if (m_type == "s") {
            auto const index = text::number<size_t>(value);
            return std::string(index ? m_workbook.shared_strings.at(*index) : value);
        }
        if (m_type == "b")
            return value == "1" ? "TRUE" : value == "0" ? "FALSE" : std::string(value);
        if (m_type == "inlineStr" || m_type == "str")
            return unescape_characters(value);
        if (m_type == "e")
            return std::string(value);
        bool const has_format = m_style && *m_style < m_workbook.number_formats.size();
        return number_text(
            value, has_format ? m_workbook.number_formats[*m_style] : NumberFormat(), m_workbook.counts_from_1904);
    }

    // A label merged over several columns of the header stands over each of them.
    void spread_header_label(std::string_view range)
    {
        size_t const colon = range.find(':');
        if (colon == range.npos)
            return;
        auto const first = parse_cell_ref(range.substr(0, colon));
        auto const last = parse_cell_ref(range.substr(colon + 1));
        if (!first || !last || first->first != 0 || last->first != 0 || first->second >= last->second
            || first->second >= m_header.size() || m_header[first->second].empty())
            return;
        m_header.resize(std::max(m_header.size(), last->second + 1));
        for (size_t column = first->second + 1; column <= last->second; ++column) {
            if (m_header[column].empty())
                m_header[column] = m_header[first->second];
        }
    }

    void add_line(std::vector<std::string>& lines, std::vector<std::string> const& row)
    {
        std::string line;
        for (std::string const& cell : row) {
            line += &cell == &row.front() ? "" : " | ";
            line += text::trim(cell);
        }
        if (text::trim(text::replace_all(line, "|", " ")).empty())
            return;
        m_workbook.text_bytes_left -= std::min(line.size() + LINE_COST, m_workbook.text_bytes_left);
        lines.push_back(std::move(line));
    }

    Workbook& m_workbook;
    Part m_xml;
    std::vector<std::string> m_header;
    std::vector<std::string> m_lines;
    std::vector<std::string> m_row;
    std::string m_value;
    unsigned m_in_value = 0;
    std::optional<size_t> m_column;
    std::optional<size_t> m_style;
    std::string_view m_type;
};

void add_comments(std::vector<std::string>& lines, std::string_view part)
{
    std::string place;
    std::string text;
    bool is_open = false;
    for (Part xml(part); xml.next();) {
        if (xml.is_start("comment")) {
            place = xml.xml_attribute_value("ref").value_or("");
            text.clear();
            is_open = true;
        } else if (xml.is_end("comment")) {
            std::string_view const trimmed = text::trim(text);
            if (!trimmed.empty())
                lines.push_back(place + (place.empty() ? "" : ": ") + std::string(trimmed));
            is_open = false;
        } else if (xml.is_start("rPh")) {
            xml.skip_element();
        } else if (xml.is_text_of("t") && is_open) {
            text += xml.text().value_or("");
        }
    }
}

} // namespace

// The line that names the columns, with a title above it if there is one.
static std::string header_of(std::vector<std::string> const& lines)
{
    constexpr size_t MOST_LINES = 4;
    for (size_t i = 0; i < std::min(lines.size(), MOST_LINES); ++i) {
        std::vector<std::string_view> cells = text::split(lines[i], " | ");
        std::erase_if(cells, [](std::string_view cell) { return text::trim(cell).empty(); });
        if (std::ranges::any_of(cells, [&](std::string_view cell) { return cell != cells[0]; }))
            return text::join(std::span(lines).first(i + 1), "\n") + "\n";
    }
    return lines[0] + "\n";
}

void add_sheet_sections(
    Sections& sections, std::string const& name, std::vector<std::string> const& lines, size_t& text_bytes_left)
{
    std::string const header = lines.empty() ? "" : header_of(lines);
    for (size_t from = 0, end = 0; from < lines.size(); from = end) {
        std::string text;
        if (from > 0 && header.size() <= text_bytes_left) {
            text = header;
            text_bytes_left -= text.size();
        }
        for (; end < lines.size() && end - from < LINES_PER_SECTION; ++end) {
            if (end > from && text.size() + 1 + lines[end].size() > LONGEST_PASSAGE_BYTES)
                break;
            (text += end == from ? "" : "\n") += lines[end];
        }
        std::string heading = "Sheet: " + name;
        if (from > 0 || end < lines.size())
            heading += fmt::format(" (Rows {}–{})", from + 1, end);
        sections.push_back({std::move(heading), std::move(text)});
    }
}

Extraction extract_xlsx(ByteView bytes)
{
    formats::ZipArchive archive = TRY(open_office_archive(bytes, ".xlsx"));

    Workbook workbook = read_workbook(archive);
    ExtractedDocument result;
    Sections& sections = result.sections;
    bool is_cut = false;
    for (SheetEntry const& entry : workbook.sheets) {
        std::string part = read_part(archive, entry.path);
        if (part.empty() && entry.fallback_path != entry.path)
            part = read_part(archive, entry.fallback_path);
        is_cut |= part.size() >= formats::MAX_OFFICE_PART_BYTES;
        add_sheet_sections(sections, entry.name, Sheet(workbook, part).read_lines(), workbook.text_bytes_left);
    }
    std::vector<std::string> comments;
    for (std::string const& name : archive.names_like("xl/comments", ".xml"))
        add_comments(comments, read_part(archive, name));
    if (!comments.empty())
        sections.push_back({"Comments", text::join(comments, "\n")});
    if (is_cut || workbook.text_bytes_left == 0)
        result.warnings.emplace_back(ONLY_BEGINNING_READ);
    return result;
}

std::optional<std::pair<size_t, size_t>> parse_cell_ref(std::string_view reference)
{
    auto const column = column_index(reference);
    size_t const digits = reference.find_first_of("0123456789");
    if (!column || digits == reference.npos)
        return std::nullopt;
    auto const row = text::number<size_t>(reference.substr(digits));
    return row ? std::optional(std::pair(*row - (*row > 0), *column)) : std::nullopt;
}

std::optional<size_t> column_index(std::string_view reference)
{
    size_t number = 0;
    for (char c : reference) {
        if (!text::is_ascii_letter(c))
            break;
        number = std::min<size_t>(number * 26 + size_t(text::ascii_upper(c) - 'A') + 1, LAST_COLUMN + 1);
    }
    return number == 0 ? std::nullopt : std::optional(std::min(number - 1, LAST_COLUMN));
}

} // namespace vembra::ingestor::extractors::xlsx
