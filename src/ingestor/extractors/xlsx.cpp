#include "ingestor/extractors/xlsx.h"

#include "base/text.h"
#include "formats/xml_reader.h"
#include "formats/zip.h"
#include "ingestor/extractors/office_xml.h"

#include <charconv>
#include <chrono>
#include <cmath>
#include <fmt/format.h>
#include <map>
#include <set>

namespace vembra::ingestor::extractors::xlsx {

using formats::XmlReader;

namespace {

constexpr size_t LAST_COLUMN = 255;
constexpr size_t LINES_PER_SECTION = 35;
constexpr double LAST_DAY = 2'958'465; // 9999-12-31
// A small file can name one long text a million times.
constexpr size_t MAX_TEXT_BYTES = 67'108'864;

template <typename Number> std::optional<Number> number(std::string_view text)
{
    Number value = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

template <typename Number> std::optional<Number> number_attribute(XmlReader const& xml, std::string_view name)
{
    return number<Number>(xml.xml_attribute_value(name).value_or(""));
}

std::vector<std::string> read_shared_strings(std::string_view part)
{
    std::vector<std::string> strings;
    std::string text;
    bool in_text = false;
    for (XmlReader xml(part); xml.next();) {
        if (xml.is_start("rPh")) // how the text is pronounced
            xml.skip_element();
        else if (xml.is_start("t"))
            in_text = true;
        else if (xml.is_end("t"))
            in_text = false;
        else if (xml.event() == XmlReader::Event::Text && in_text)
            text += xml.text().value_or("");
        else if (xml.is_end("si")) {
            strings.emplace_back(text::trim(text));
            text.clear();
            in_text = false;
        }
    }
    return strings;
}

// The cell formats that show a number as a date.
std::set<size_t> read_date_styles(std::string_view part)
{
    std::set<uint32_t> custom_formats;
    std::set<size_t> styles;
    size_t style = 0;
    bool in_cell_formats = false;
    for (XmlReader xml(part); xml.next();) {
        if (xml.opens("numFmt")) {
            auto const id = number_attribute<uint32_t>(xml, "numFmtId");
            if (id && is_date_format_code(xml.xml_attribute_value("formatCode").value_or("")))
                custom_formats.insert(*id);
        } else if (xml.is_start("cellXfs")) {
            in_cell_formats = true;
            style = 0;
        } else if (xml.is_end("cellXfs")) {
            in_cell_formats = false;
        } else if (xml.opens("xf") && in_cell_formats) {
            uint32_t const id = number_attribute<uint32_t>(xml, "numFmtId").value_or(0);
            if ((id >= 14 && id <= 22) || (id >= 45 && id <= 47) || custom_formats.contains(id))
                styles.insert(style);
            ++style;
        }
    }
    return styles;
}

std::map<std::string, std::string, std::less<>> read_relationships(std::string_view part)
{
    std::map<std::string, std::string, std::less<>> paths;
    for (XmlReader xml(part); xml.next();) {
        auto const id = xml.xml_attribute_value("Id");
        auto const target = xml.xml_attribute_value("Target");
        if (!xml.opens() || !xml.name().ends_with("Relationship") || !id || !target)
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
    std::vector<std::string> shared_strings;
    std::set<size_t> date_styles;
    bool counts_from_1904 = false;
    size_t text_bytes_left = MAX_TEXT_BYTES;
};

SheetEntry read_sheet_entry(XmlReader const& xml, std::string_view name, size_t position,
    std::map<std::string, std::string, std::less<>> const& paths)
{
    std::string_view relationship;
    for (XmlReader::Attribute const& attribute : xml.attributes()) {
        if (attribute.name.ends_with(":id"))
            relationship = attribute.value;
    }
    uint32_t const number = number_attribute<uint32_t>(xml, "sheetId").value_or(uint32_t(position));
    SheetEntry sheet {.name = std::string(name)};
    sheet.path = sheet.fallback_path = fmt::format("xl/worksheets/sheet{}.xml", number);
    if (auto const path = paths.find(relationship); path != paths.end())
        sheet.path = path->second;
    return sheet;
}

Workbook read_workbook(formats::ZipArchive& archive)
{
    Workbook workbook;
    workbook.shared_strings = read_shared_strings(read_part(archive, "xl/sharedStrings.xml"));
    workbook.date_styles = read_date_styles(read_part(archive, "xl/styles.xml"));
    auto const paths = read_relationships(read_part(archive, "xl/_rels/workbook.xml.rels"));
    std::string const part = read_part(archive, "xl/workbook.xml");
    for (XmlReader xml(part); xml.next();) {
        if (!xml.opens())
            continue;
        if (xml.name().ends_with("workbookPr")) {
            if (auto const value = xml.xml_attribute_value("date1904"))
                workbook.counts_from_1904 = *value == "1" || text::equals_ignoring_ascii_case(*value, "true");
        } else if (xml.name().ends_with("sheet")) {
            if (auto const name = xml.xml_attribute_value("name"))
                workbook.sheets.push_back(read_sheet_entry(xml, *name, workbook.sheets.size() + 1, paths));
        }
    }
    if (workbook.sheets.empty())
        workbook.sheets.emplace_back();
    return workbook;
}

// "2023-03-15" for 45000.
std::string date_text(double days, bool counts_from_1904)
{
    using namespace std::chrono;
    sys_days const base = counts_from_1904 ? sys_days(1904y / January / 1) : sys_days(1899y / December / 30);
    year_month_day const date = base + std::chrono::days(int(days));
    return fmt::format("{:04}-{:02}-{:02}", int(date.year()), unsigned(date.month()), unsigned(date.day()));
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
            case XmlReader::Event::CData:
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
        }
    }

    void end(std::string_view name)
    {
        if (name == "v" || name == "t" || name == "is") {
            m_in_value -= m_in_value > 0;
        } else if (name == "c") {
            size_t const column = m_column.value_or(m_row.size());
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
            auto const index = number<size_t>(value);
            if (!index)
                return std::string(value);
            return *index < m_workbook.shared_strings.size() ? m_workbook.shared_strings[*index] : "";
        }
        if (m_type == "b")
            return value == "1" ? "TRUE" : value == "0" ? "FALSE" : std::string(value);
        bool const is_number = m_type != "e" && m_type != "inlineStr" && m_type != "str";
        if (is_number && m_style && m_workbook.date_styles.contains(*m_style)) {
            auto const days = number<double>(value);
            if (days && std::isfinite(*days) && *days >= 0 && *days <= LAST_DAY)
                return date_text(*days, m_workbook.counts_from_1904);
        }
        return std::string(value);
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
        m_workbook.text_bytes_left -= std::min(line.size(), m_workbook.text_bytes_left);
        lines.push_back(std::move(line));
    }

    Workbook& m_workbook;
    XmlReader m_xml;
    std::vector<std::string> m_header;
    std::vector<std::string> m_lines;
    std::vector<std::string> m_row;
    std::string m_value;
    unsigned m_in_value = 0;
    std::optional<size_t> m_column;
    std::optional<size_t> m_style;
    std::string_view m_type;
};

void add_sheet_sections(
    Sections& sections, std::string const& name, std::vector<std::string> const& lines, size_t& text_bytes_left)
{
    for (size_t from = 0; from < lines.size(); from += LINES_PER_SECTION) {
        size_t const end = std::min(from + LINES_PER_SECTION, lines.size());
        std::string heading = "Sheet: " + name;
        if (lines.size() > LINES_PER_SECTION)
            heading += fmt::format(" (Rows {}–{})", from + 1, end);
        std::string text;
        if (from > 0 && lines.front().size() < text_bytes_left) {
            text = lines.front() + "\n";
            text_bytes_left -= text.size();
        }
        for (size_t i = from; i < end; ++i)
            (text += i == from ? "" : "\n") += lines[i];
        sections.push_back({std::move(heading), std::move(text)});
    }
}

void add_comments(std::vector<std::string>& lines, std::string_view part)
{
    std::string place;
    std::string text;
    bool is_open = false;
    bool in_text = false;
    for (XmlReader xml(part); xml.next();) {
        if (xml.is_start("comment")) {
            place = xml.xml_attribute_value("ref").value_or("");
            text.clear();
            is_open = true;
        } else if (xml.is_end("comment")) {
            std::string_view const trimmed = text::trim(text);
            if (!trimmed.empty())
                lines.push_back(place + (place.empty() ? "" : ": ") + std::string(trimmed));
            is_open = false;
        } else if (xml.is_start("t")) {
            in_text = is_open;
        } else if (xml.is_end("t")) {
            in_text = false;
        } else if (xml.event() == XmlReader::Event::Text && in_text) {
            text += xml.text().value_or("");
        }
    }
}

} // namespace

Extraction extract_xlsx(ByteView bytes)
{
    if (bytes.empty())
        return Sections();
    auto opened = formats::ZipArchive::open(bytes);
    if (!opened)
        return fail(opened.error().prefixed("Invalid .xlsx ZIP archive: "));
    formats::ZipArchive& archive = *opened;
    TRY(archive.check_zip_entry_budget());

    Workbook workbook = read_workbook(archive);
    Sections sections;
    for (SheetEntry const& entry : workbook.sheets) {
        std::string part = read_part(archive, entry.path);
        if (part.empty() && entry.fallback_path != entry.path)
            part = read_part(archive, entry.fallback_path);
        add_sheet_sections(sections, entry.name, Sheet(workbook, part).read_lines(), workbook.text_bytes_left);
    }
    std::vector<std::string> comments;
    for (std::string const& name : archive.names_like("xl/comments", ".xml"))
        add_comments(comments, read_part(archive, name));
    if (!comments.empty())
        sections.push_back({"Comments", text::join(comments, "\n")});
    return sections;
}

bool is_date_format_code(std::string_view code)
{
    for (std::string_view amount : {"$", "€", "£", "%"}) {
        if (text::contains(code, amount))
            return false;
    }
    bool in_quotes = false;
    bool in_brackets = false;
    for (char c : code) {
        if (c == '"')
            in_quotes = !in_quotes;
        else if (!in_quotes && (c == '[' || c == ']'))
            in_brackets = c == '[';
        else if (!in_quotes && !in_brackets && text::contains("dyDY", c))
            return true;
    }
    return false;
}

std::optional<std::pair<size_t, size_t>> parse_cell_ref(std::string_view reference)
{
    auto const column = column_index(reference);
    size_t const digits = reference.find_first_of("0123456789");
    if (!column || digits == reference.npos)
        return std::nullopt;
    auto const row = number<size_t>(reference.substr(digits));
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
