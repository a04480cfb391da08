#include "ingestor/extractors/office/word_body.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/office/word_styles.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {

constexpr size_t SECTION_BYTES = 1'000;
constexpr unsigned MAX_GRID_SPAN = 64;
constexpr size_t MAX_SPANNED_CELLS = 100'000; // in a whole document
constexpr size_t MAX_NESTED_TABLES = 16; // text of deeper ones belongs to the innermost of these

struct Paragraph {
    std::string text;
    std::string style = {};
    WordStyles::ListItem item = {};
    bool is_heading = false;
    bool is_drop_cap = false; // the large first letter of the next one
    bool in_text_box = false;
};
struct Cell {
    std::vector<std::string> paragraphs;
    unsigned grid_span = 1;
};
struct Table {
    formats::PipeTable rows;
    std::vector<Cell> row;
    std::optional<Cell> cell;
    bool in_text_box = false;
};

class Body {
public:
    Body(std::string_view xml, WordStyles& styles)
        : m_xml(xml)
        , m_styles(styles)
    {
    }

    Extraction read()
    {
        while (m_xml.next()) {
            switch (m_xml.event()) {
            case XmlReader::Event::Start:
                start(m_xml.name());
                break;
            case XmlReader::Event::Empty:
                mark(m_xml.name());
                break;
            case XmlReader::Event::End:
                end(m_xml.name());
                break;
            case XmlReader::Event::Text:
                add_text();
                break;
            }
        }
        if (m_xml.error())
            return fail(ErrorCode::Unreadable, "Error parsing document.xml: " + *m_xml.error());
        end_text_box();
        keep_unused_heading();
        if (!text::trim(m_buffer).empty())
            flush();
        return std::move(m_document);
    }

private:
    void start(std::string_view name)
    {
        if (is_left_out(name)) {
            m_xml.skip_element();
        } else if (name == "w:p") {
            m_paragraphs.push_back({.in_text_box = m_text_box_depth > 0});
            if (m_text_box_depth == 0 && m_tables.empty())
                m_range_end = ++m_paragraph_count;
        } else if (name == "w:tbl") {
            if (++m_table_depth <= MAX_NESTED_TABLES)
                m_tables.push_back({.in_text_box = m_text_box_depth > 0});
        } else if (name == "w:tr" && in_kept_table()) {
            m_tables.back().row.clear();
        } else if (name == "w:tc" && in_kept_table()) {
            m_tables.back().cell.emplace();
        } else if (name == "w:txbxContent") {
            ++m_text_box_depth;
        } else {
            mark(name);
        }
    }

    // What an element says whether it is empty or not.
    void mark(std::string_view name)
    {
        if (name == "w:gridSpan") {
            auto const span = text::number<unsigned>(m_xml.xml_attribute_value("w:val").value_or(""));
            if (span && !m_tables.empty() && m_tables.back().cell)
                m_tables.back().cell->grid_span = std::max(*span, 1u);
            return;
        }
        if (m_paragraphs.empty())
            return;
        Paragraph& paragraph = m_paragraphs.back();
        paragraph.text += text_of_mark(name);
        if (name == "w:r" || name == "w:vertAlign")
            m_is_raised = m_xml.xml_attribute_value("w:val") == "superscript";
        if (name == "w:pStyle") {
            paragraph.style = m_xml.attribute_text("w:val");
            paragraph.is_heading |= m_styles.is_heading(paragraph.style);
        } else if (name == "w:numId")
            paragraph.item.list = text::number<uint32_t>(m_xml.xml_attribute_value("w:val").value_or(""));
        else if (name == "w:ilvl")
            paragraph.item.level = text::number<uint32_t>(m_xml.xml_attribute_value("w:val").value_or(""));
        else if (name == "w:outlineLvl")
            paragraph.is_heading |=
                text::number<uint8_t>(m_xml.xml_attribute_value("w:val").value_or("")).value_or(9) < 9;
        else if (name == "w:framePr")
            paragraph.is_drop_cap = m_xml.xml_attribute_value("w:dropCap").value_or("none") != "none";
    }

    void add_text()
    {
        if ((!m_xml.is_text_of("w:t") && !m_xml.is_text_of("m:t")) || m_paragraphs.empty())
            return;
        std::string const text = m_xml.text().value_or("");
        std::string& before = m_paragraphs.back().text;
        if (std::exchange(m_is_raised, false))
            before += formats::mark_before_raised(before, text);
        before += text;
    }

    void end(std::string_view name)
    {
        if (name == "m:t" && !m_paragraphs.empty()) {
            m_paragraphs.back().text += ' '; // the parts of a formula: "a / b" has no stroke
        } else if (name == "w:p" && !m_paragraphs.empty()) {
            Paragraph paragraph = std::move(m_paragraphs.back());
            m_paragraphs.pop_back();
            std::string const number = m_styles.next_number(paragraph.style, paragraph.item);
            if (!number.empty() && !text::trim(paragraph.text).empty())
                paragraph.text = number + " " + std::string(text::trim_start(paragraph.text));
            paragraph.text.insert(0, std::exchange(m_drop_cap, ""));
            if (paragraph.is_drop_cap)
                m_drop_cap = text::trim(paragraph.text);
            else
                end_paragraph(paragraph);
        } else if (name == "w:txbxContent" && m_text_box_depth > 0 && --m_text_box_depth == 0) {
            end_text_box();
        } else if (in_kept_table()) {
            end_in_table(name);
        } else if (name == "w:tbl") {
            --m_table_depth;
        }
    }

    bool in_kept_table() const { return !m_tables.empty() && m_table_depth == m_tables.size(); }

    void end_paragraph(Paragraph const& paragraph)
    {
        std::string_view const text = text::trim(paragraph.text);
        if (text.empty())
            return;
        if (paragraph.in_text_box || !m_tables.empty()) {
            add_to_innermost(std::string(text), paragraph.in_text_box);
        } else if (paragraph.is_heading && text.size() <= MAX_HEADING_BYTES
            && (m_sections.size() < MANY_SECTIONS || m_buffer.size() >= SECTION_BYTES)) {
            keep_unused_heading();
            if (!text::trim(m_buffer).empty())
                flush_and_start_range();
            m_heading = std::string(text);
            m_heading_is_used = false;
        } else {
            append(text);
            if (m_buffer.size() >= SECTION_BYTES)
                flush_and_start_range();
        }
    }

    // Text boxes stand in cells, and tables in text boxes.
    void add_to_innermost(std::string text, bool in_text_box)
    {
        if (m_tables.empty() || m_tables.back().in_text_box != in_text_box)
            m_text_box.push_back(std::move(text));
        else if (m_tables.back().cell)
            m_tables.back().cell->paragraphs.push_back(std::move(text));
    }

    // A heading stands over its sections. One without text of its own, such as a title over the first chapter, would be
    // lost: it becomes text.
    void keep_unused_heading()
    {
        if (m_heading && !m_heading_is_used && text::trim(m_buffer).empty())
            append(*m_heading);
    }

    void end_text_box()
    {
        std::string const text = text::join(std::exchange(m_text_box, {}), "\n");
        if (!text::trim(text).empty())
            append(text::trim(text));
    }

    void end_in_table(std::string_view name)
    {
        Table& table = m_tables.back();
        if (name == "w:tc" && table.cell) {
            table.row.push_back(std::move(*table.cell));
            table.cell.reset();
        } else if (name == "w:tr" && !table.row.empty()) {
            table.rows.add_row(cell_texts(std::exchange(table.row, {})));
        } else if (name == "w:tbl") {
            std::string text = table.rows.render();
            bool const in_text_box = table.in_text_box;
            m_tables.pop_back();
            --m_table_depth;
            if (text.empty())
                return;
            if (in_text_box || !m_tables.empty())
                add_to_innermost(std::move(text), in_text_box);
            else
                append(text);
        }
    }

    std::vector<std::string> cell_texts(std::vector<Cell> const& row)
    {
        std::vector<std::string> texts;
        for (Cell const& cell : row) {
            texts.push_back(text::join(cell.paragraphs, " "));
            size_t const spanned = std::min<size_t>(std::min(cell.grid_span, MAX_GRID_SPAN) - 1, m_spanned_cells_left);
            m_spanned_cells_left -= spanned;
            texts.resize(texts.size() + spanned);
        }
        return texts;
    }

    void append(std::string_view text)
    {
        if (!m_buffer.empty())
            m_buffer += "\n\n";
        m_buffer += text;
    }

    void flush_and_start_range()
    {
        flush();
        m_range_start = m_paragraph_count + 1;
    }

    void flush()
    {
        if (m_sections.empty() && m_heading)
            m_document.titles.push_back(*m_heading);
        m_sections.push_back(
            {m_heading ? *m_heading
                       : fmt::format("Paragraphs {}–{}", m_range_start, std::max(m_range_start, m_range_end)),
                std::string(text::trim(m_buffer))});
        m_heading_is_used = true;
        m_buffer.clear();
    }

    XmlReader m_xml;
    WordStyles& m_styles;
    std::vector<Paragraph> m_paragraphs; // the open ones; a text box holds some within others
    std::vector<Table> m_tables;
    size_t m_table_depth = 0;
    unsigned m_text_box_depth = 0;
    std::vector<std::string> m_text_box;
    std::string m_drop_cap;
    bool m_is_raised = false; // the text of the open run, until it begins
    size_t m_spanned_cells_left = MAX_SPANNED_CELLS;

    std::string m_buffer;
    std::optional<std::string> m_heading;
    bool m_heading_is_used = false;
    size_t m_paragraph_count = 0;
    size_t m_range_start = 1;
    size_t m_range_end = 0;
    ExtractedDocument m_document;
    Sections& m_sections = m_document.sections;
};

} // namespace

Extraction extract_word_body(std::string_view xml, WordStyles& styles)
{
    return Body(xml, styles).read();
}

bool is_left_out(std::string_view element)
{
    // A fallback repeats a drawing's text for old programs; "w:rt" tells how a word is pronounced, and "w:pPrChange"
    // what a paragraph looked like before.
    constexpr std::string_view LEFT_OUT[] = {
        "w:del", "w:moveFrom", "w:instrText", "w:rt", "w:pPrChange", "mc:Fallback"};
    return is_one_of(element, LEFT_OUT);
}

std::string_view text_of_mark(std::string_view element)
{
    constexpr std::pair<std::string_view, std::string_view> MARKS[] = {
        {"w:br", "\n"}, {"w:cr", "\n"}, {"w:tab", "\t"}, {"w:ptab", "\t"}, {"w:noBreakHyphen", "-"}};
    for (auto const& [name, text] : MARKS) {
        if (name == element)
            return text;
    }
    return "";
}

} // namespace vembra::ingestor::extractors
