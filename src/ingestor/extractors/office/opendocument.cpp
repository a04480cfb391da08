#include "ingestor/extractors/office/opendocument.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/office/list_numbers.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/section_writer.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {
constexpr size_t MOST_CONTENT_BYTES = 67'108'864; // of a longer document, the beginning
constexpr unsigned MOST_REPEATED_CELLS = 256;
constexpr unsigned MOST_REPEATED_BLANKS = 64;
constexpr size_t MOST_REPEATED_BYTES = 16'777'216; // in a whole document
constexpr size_t MOST_NESTED = 32; // text of deeper paragraphs and tables belongs to the innermost of these

// Text that isn't the document's, or not any more: who made a comment and when, what was deleted, how a word is
// pronounced, the numbers of notes and pages.
constexpr std::string_view LEFT_OUT[] = {"dc:creator", "dc:date", "meta:date-string", "meta:creator-initials",
    "svg:title", "svg:desc", "text:tracked-changes", "text:ruby-text", "text:note-citation", "text:page-number",
    "office:binary-data", "office:scripts", "office:master-styles"};

unsigned number_attribute(XmlReader const& xml, std::string_view name, unsigned fallback)
{
    return text::number<unsigned>(xml.xml_attribute_value(name).value_or("")).value_or(fallback);
}

// The numbers before headings: "2.1".
class HeadingNumbers {
public:
    explicit HeadingNumbers(std::string_view styles)
    {
        for (XmlReader xml(styles); xml.next();) {
            if (!xml.opens("text:outline-level-style"))
                continue;
            unsigned const level = number_attribute(xml, "text:level", 0);
            std::string const first = xml.attribute_text("style:num-format");
            if (level > 0 && level <= m_levels.size() && !first.empty())
                m_levels[level - 1] = {first[0], number_attribute(xml, "text:display-levels", 1),
                    number_attribute(xml, "text:start-value", 1), xml.attribute_text("style:num-prefix"),
                    xml.attribute_text("style:num-suffix")};
        }
    }

    // With a blank behind it; empty without one.
    std::string next(unsigned level)
    {
        if (level == 0 || level > m_levels.size() || !m_levels[level - 1].first)
            return "";
        Level& own = m_levels[level - 1];
        own.count = own.count ? *own.count + 1 : own.start;
        for (size_t below = level; below < m_levels.size(); ++below)
            m_levels[below].count.reset();
        std::string number;
        for (size_t i = level - std::min(std::max(own.shown, 1u), level); i < level; ++i) {
            if (m_levels[i].first)
                (number += number.empty() ? "" : ".") +=
                    list_number(m_levels[i].count.value_or(m_levels[i].start), m_levels[i].first);
        }
        return std::string(text::trim(own.prefix + number + own.suffix)) + " ";
    }

private:
    struct Level {
        char first = 0; // how the first one is written; 0 without numbers
        unsigned shown = 1; // levels
        unsigned start = 1;
        std::string prefix = {};
        std::string suffix = {};
        std::optional<uint32_t> count = {};
    };
    std::array<Level, 10> m_levels;
};

class Content {
public:
    Content(std::string_view xml, std::string_view styles)
        : m_xml(xml)
        , m_numbers(styles)
    {
    }

    ExtractedDocument read()
    {
        while (m_xml.next()) {
            if (m_xml.opens())
                open(m_xml.name());
            else if (m_xml.event() == XmlReader::Event::Text && !m_open.empty() && !m_open.back().table)
                m_open.back().text += m_xml.text().value_or("");
            if (m_xml.event() == XmlReader::Event::End || m_xml.event() == XmlReader::Event::Empty)
                close(m_xml.name());
        }
        while (!m_open.empty()) // the rest of a very long document wasn't read
            end_innermost();
        if (m_in_slide)
            end_slide();
        ExtractedDocument result(std::move(m_sheets));
        std::ranges::move(m_slides, std::back_inserter(result.sections));
        std::ranges::move(m_body.finish(), std::back_inserter(result.sections));
        if (!m_first_heading.empty())
            result.titles.push_back(m_first_heading);
        return result;
    }

private:
    struct Table {
        std::string name;
        formats::PipeTable rows;
        std::vector<std::string> row;
        std::string comment; // on the open cell; it comes before the cell's text
        size_t empty_cells = 0; // behind the last cell of the row; most rows end with very many
        unsigned cell_repeats = 1;
    };
    // An open paragraph or table. Notes, comments and text boxes stand within a paragraph and are told behind it.
    struct Open {
        size_t depth;
        std::string text; // of the paragraph, or of the table's open cell
        unsigned heading_level = 0;
        bool is_numbered = false;
        std::vector<std::string> behind = {};
        std::optional<Table> table = {};
    };

    void open(std::string_view name)
    {
        bool const is_empty = m_xml.event() == XmlReader::Event::Empty;
        if (!is_empty && is_one_of(name, LEFT_OUT)) {
            m_xml.skip_element();
        } else if (name == "office:text") {
            m_is_running_text = true;
        } else if (name == "draw:page") {
            ++m_slide_number;
            m_in_slide = !is_empty;
            m_slide_name = m_xml.attribute_text("draw:name");
        } else if (name == "presentation:notes") {
            m_in_notes = !is_empty;
        } else if (name == "office:annotation") {
            m_in_comment = !is_empty;
        } else if (is_empty) {
            open_within(name);
        } else if (m_open.size() < MOST_NESTED && name == "text:h") {
            m_open.push_back({m_xml.depth(), "", std::clamp(number_attribute(m_xml, "text:outline-level", 1), 1u, 6u),
                m_xml.xml_attribute_value("text:is-list-header") != "true"});
        } else if (m_open.size() < MOST_NESTED && name == "text:p") {
            m_open.push_back({m_xml.depth(), ""});
        } else if (m_open.size() < MOST_NESTED && name == "table:table") {
            m_open.push_back({.depth = m_xml.depth(), .table = Table {.name = m_xml.attribute_text("table:name")}});
        } else {
            open_within(name);
        }
    }

    // What stands in a paragraph or a table.
    void open_within(std::string_view name)
    {
        if (m_open.empty())
            return;
        Open& innermost = m_open.back();
        if (innermost.table) {
            if (is_cell(name))
                innermost.table->cell_repeats =
                    std::clamp(number_attribute(m_xml, "table:number-columns-repeated", 1), 1u, MOST_REPEATED_CELLS);
        } else if (name == "text:s") {
            innermost.text.append(std::min(number_attribute(m_xml, "text:c", 1), MOST_REPEATED_BLANKS), ' ');
        } else if (name == "text:tab") {
            innermost.text += '\t';
        } else if (name == "text:line-break") {
            innermost.text += '\n';
        }
    }

    // Behind a cell that is as wide as two follows one that is covered.
    static bool is_cell(std::string_view name)
    {
        return name == "table:table-cell" || name == "table:covered-table-cell";
    }

    void close(std::string_view name)
    {
        if (name == "presentation:notes") {
            m_in_notes = false;
        } else if (name == "office:annotation") {
            m_in_comment = false;
        } else if (name == "draw:page") {
            end_slide();
        } else if (!m_open.empty() && m_open.back().table && is_cell(name)) {
            end_cell(m_open.back());
        } else if (!m_open.empty() && m_open.back().table && name == "table:table-row") {
            Table& table = *m_open.back().table;
            table.empty_cells = 0;
            if (!table.row.empty())
                table.rows.add_row(std::exchange(table.row, {}));
        } else if (!m_open.empty() && m_open.back().depth == m_xml.depth() + 1) {
            end_innermost();
        }
    }

    void end_innermost()
    {
        Open ended = std::move(m_open.back());
        m_open.pop_back();
        if (ended.table)
            end_table(*ended.table);
        else
            end_paragraph(std::move(ended));
    }

    void end_cell(Open& open)
    {
        Table& table = *open.table;
        std::string cell(text::trim(std::exchange(open.text, "")));
        if (!table.comment.empty())
            cell += (cell.empty() ? "(" : " (") + std::exchange(table.comment, "") + ")";
        if (cell.empty()) {
            table.empty_cells += table.cell_repeats;
            return;
        }
        size_t const copies = std::min<size_t>(table.cell_repeats, 1 + m_repeated_bytes_left / cell.size());
        m_repeated_bytes_left -= (copies - 1) * cell.size();
        table.row.resize(table.row.size() + std::min<size_t>(std::exchange(table.empty_cells, 0), MOST_REPEATED_CELLS));
        table.row.insert(table.row.end(), copies, cell);
    }

    void end_table(Table const& table)
    {
        std::string text = table.rows.render();
        if (text.empty())
            return;
        // Writers don't name the tables in their text; "Table1" is the program's word.
        if (m_open.empty() && !m_is_running_text && !table.name.empty())
            m_sheets.push_back({"Table: " + table.name, std::move(text)});
        else
            add(std::move(text));
    }

    void end_paragraph(Open paragraph)
    {
        std::string_view text = text::trim(paragraph.text);
        if (paragraph.is_numbered && !text.empty()) {
            paragraph.text = m_numbers.next(paragraph.heading_level) + std::string(text);
            text = text::trim(paragraph.text);
        }
        if (paragraph.heading_level > 0 && !text.empty() && text.size() <= MAX_HEADING_BYTES && m_open.empty()
            && !m_in_slide) {
            m_body.add_heading(
                paragraph.heading_level, text, std::string(paragraph.heading_level, '#') + " " + std::string(text));
            if (m_first_heading.empty())
                m_first_heading = text;
        } else if (!text.empty()) {
            add(std::string(text));
        }
        for (std::string& text : paragraph.behind)
            add(std::move(text));
    }

    void add(std::string text)
    {
        if (m_open.empty() && m_in_slide)
            (m_in_notes ? m_notes : m_slide).push_back(std::move(text));
        else if (m_open.empty())
            m_body.add_block(text);
        else if (!m_open.back().table)
            m_open.back().behind.push_back(std::move(text));
        else
            add_to_cell(m_in_comment ? m_open.back().table->comment : m_open.back().text, text);
    }

    static void add_to_cell(std::string& cell, std::string_view text) { (cell += cell.empty() ? "" : " ") += text; }

    void end_slide()
    {
        std::string text = text::join(std::exchange(m_slide, {}), "\n");
        if (std::string const notes = text::join(std::exchange(m_notes, {}), "\n"); !notes.empty())
            (text += text.empty() ? "" : "\n\n") += "Speaker Notes: " + notes;
        bool const has_own_name = !m_slide_name.empty() && m_slide_name != fmt::format("page{}", m_slide_number);
        if (!text.empty())
            m_slides.push_back({.heading = has_own_name ? std::optional(m_slide_name) : std::nullopt,
                .text = std::move(text),
                .page = m_slide_number});
        m_in_slide = false;
    }

    XmlReader m_xml;
    HeadingNumbers m_numbers;
    std::vector<Open> m_open; // the innermost last
    size_t m_repeated_bytes_left = MOST_REPEATED_BYTES;
    bool m_is_running_text = false;
    bool m_in_comment = false;
    SectionWriter m_body;
    std::string m_first_heading;
    Sections m_sheets;

    bool m_in_slide = false;
    bool m_in_notes = false;
    size_t m_slide_number = 0;
    std::string m_slide_name;
    std::vector<std::string> m_slide;
    std::vector<std::string> m_notes;
    Sections m_slides;
};
} // namespace

// Some programs write "ns0:p" where all others write "text:p".
static std::string with_usual_prefixes(std::string xml)
{
    constexpr std::string_view USUAL[] = {"office", "text", "table", "draw", "presentation"};
    constexpr size_t DECLARATION_BYTES = 8'192;
    for (std::string_view const prefix : USUAL) {
        std::string const name = fmt::format("=\"urn:oasis:names:tc:opendocument:xmlns:{}:1.0\"", prefix);
        size_t const end = xml.substr(0, DECLARATION_BYTES).find(name);
        size_t const begin = end == xml.npos ? end : xml.rfind("xmlns:", end);
        if (begin == xml.npos)
            continue;
        std::string const written = xml.substr(begin + 6, end - begin - 6);
        if (written == prefix || written.empty())
            continue;
        for (char const* const before : {"<", "</", " "})
            xml = text::replace_all(xml, before + written + ":", before + std::string(prefix) + ":");
    }
    return xml;
}

static ExtractedDocument read_document(std::string content, std::string_view properties, std::string_view styles)
{
    std::string title;
    std::string author;
    for (XmlReader xml(properties); xml.next() && !xml.is_end("office:meta");) {
        if (xml.is_text_of("dc:title"))
            title += xml.text().value_or("");
        else if (xml.is_text_of("dc:creator"))
            author += xml.text().value_or("");
    }

    ExtractedDocument result = Content(with_usual_prefixes(std::move(content)), styles).read();
    std::vector<std::string> lines;
    for (auto const& [label, value] : {std::pair("Title: ", &title), std::pair("Author: ", &author)}) {
        *value = text::collapse_white_space(*value);
        if (!value->empty())
            lines.push_back(label + *value);
    }
    if (!lines.empty())
        result.sections.insert(result.sections.begin(), {"Metadata", text::join(lines, "\n")});
    if (!title.empty())
        result.titles.insert(result.titles.begin(), std::move(title));
    return result;
}

Extraction extract_opendocument(ByteView bytes)
{
    formats::ZipArchive archive = TRY(open_office_archive(bytes, "OpenDocument"));
    Bytes const content = TRY(archive.read_beginning_of_zip_entry("content.xml", MOST_CONTENT_BYTES));
    ExtractedDocument result =
        read_document(formats::read_text(content), read_part(archive, "meta.xml"), read_part(archive, "styles.xml"));
    if (content.size() == MOST_CONTENT_BYTES)
        result.warnings.emplace_back(ONLY_BEGINNING_READ);
    return result;
}

ExtractedDocument extract_flat_opendocument(std::string const& xml)
{
    return read_document(xml, xml, xml);
}

} // namespace vembra::ingestor::extractors
