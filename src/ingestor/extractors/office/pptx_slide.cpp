#include "ingestor/extractors/office/pptx_slide.h"

#include "base/text.h"
#include "formats/pipe_table.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/office/office_xml.h"

#include <algorithm>
#include <utility>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {

int64_t coordinate(XmlReader const& xml, std::string_view name)
{
    return text::number<int64_t>(xml.xml_attribute_value(name).value_or("")).value_or(0);
}

int64_t saturating_sum(int64_t a, int64_t b)
{
    int64_t sum = 0;
    if (__builtin_add_overflow(a, b, &sum))
        return b > 0 ? INT64_MAX : INT64_MIN;
    return sum;
}

class Slide {
public:
    explicit Slide(std::string_view xml)
        : m_xml(xml)
    {
    }

    std::vector<SlideText> read()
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
                if (m_xml.is_text_of("a:t") && (m_in_cell || m_shape_depth > 0))
                    (m_in_cell ? m_cell : m_shape.text) += m_xml.text().value_or("");
                break;
            }
        }
        std::stable_sort(m_texts.begin(), m_texts.end(), slide_shape_order);
        return std::move(m_texts);
    }

private:
    struct Offset {
        int64_t x = 0;
        int64_t y = 0;
    };

    void start(std::string_view name)
    {
        // A fallback repeats a shape for old programs.
        if (name == "mc:Fallback" || begins_slide_number(m_xml)) {
            m_xml.skip_element();
        } else if (name == "p:sp") {
            if (m_shape_depth++ == 0) {
                begin_shape();
            }
        } else if (name == "p:graphicFrame" && m_shape_depth == 0) { // around a table
            begin_shape();
            m_in_frame = true;
        } else if (name == "p:grpSp") {
            m_groups.push_back(m_groups.back());
        } else if (name == "p:grpSpPr") {
            m_in_group_properties = true;
        } else if (name == "a:tbl") {
            m_table = {};
            m_in_table = true;
        } else if (name == "a:tr" && m_in_table) {
            m_row.clear();
        } else if (name == "a:tc" && m_in_table) {
            m_cell.clear();
            m_in_cell = true;
        } else {
            mark(name);
        }
    }

    // What an element says whether it is empty or not.
    void mark(std::string_view name)
    {
        if (name == "p:ph" && m_shape_depth > 0) {
            std::string_view const type = m_xml.xml_attribute_value("type").value_or("");
            m_shape.is_title |= type == "title" || type == "ctrTitle";
        } else if (name == "a:br" && (m_in_cell || m_shape_depth > 0)) {
            (m_in_cell ? m_cell : m_shape.text) += m_in_cell ? ' ' : '\n';
        } else if (name == "a:off") {
            Offset& group = m_groups.back();
            Offset const place {
                saturating_sum(group.x, coordinate(m_xml, "x")), saturating_sum(group.y, coordinate(m_xml, "y"))};
            if (m_in_group_properties && m_shape_depth == 0) {
                group = place;
            } else if ((m_shape_depth > 0 || m_in_frame) && !m_shape_is_placed) {
                m_shape.x = place.x;
                m_shape.y = place.y;
                m_shape_is_placed = true;
            }
        }
    }

    void end(std::string_view name)
    {
        if (name == "p:sp") {
            if (m_shape_depth == 1)
                add(m_shape);
            m_shape_depth -= m_shape_depth > 0;
        } else if (name == "p:graphicFrame") {
            m_in_frame = false;
        } else if (name == "p:grpSp") {
            if (m_groups.size() > 1)
                m_groups.pop_back();
        } else if (name == "p:grpSpPr") {
            m_in_group_properties = false;
        } else if (name == "a:p") {
            std::string& text = m_in_cell ? m_cell : m_shape.text;
            char const end = m_in_cell ? ' ' : '\n';
            if (!text.empty() && !text.ends_with(end))
                text += end;
        } else if (name == "a:tc" && m_in_table) {
            m_row.emplace_back(text::trim(m_cell));
            m_in_cell = false;
        } else if (name == "a:tr" && m_in_table && !m_row.empty()) {
            m_table.add_row(std::exchange(m_row, {}));
        } else if (name == "a:tbl") {
            add({.text = m_table.render(), .x = m_shape.x, .y = m_shape.y});
            m_table = {};
            m_in_table = false;
        }
    }

    void begin_shape()
    {
        m_shape = {.x = m_groups.back().x, .y = m_groups.back().y};
        m_shape_is_placed = false;
    }

    void add(SlideText piece)
    {
        piece.text = std::string(text::trim(piece.text));
        if (!piece.text.empty())
            m_texts.push_back(std::move(piece));
    }

    XmlReader m_xml;
    std::vector<SlideText> m_texts;
    std::vector<Offset> m_groups {{}}; // the places of the open groups, each within the one before
    bool m_in_group_properties = false;
    SlideText m_shape;
    unsigned m_shape_depth = 0;
    bool m_shape_is_placed = false;
    bool m_in_frame = false;
    bool m_in_table = false;
    bool m_in_cell = false;
    formats::PipeTable m_table;
    std::vector<std::string> m_row;
    std::string m_cell;
};

} // namespace

std::string slide_text(std::string_view xml)
{
    std::vector<std::string> texts;
    for (SlideText& piece : Slide(xml).read())
        texts.push_back(std::move(piece.text));
    return texts.empty() ? drawingml_paragraph_text(xml) : text::join(texts, "\n");
}

} // namespace vembra::ingestor::extractors
