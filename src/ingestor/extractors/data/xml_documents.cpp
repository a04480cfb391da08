#include "ingestor/extractors/data/xml_documents.h"

#include "base/text.h"
#include "formats/html.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/office/opendocument.h"
#include "ingestor/extractors/writing/markdown.h"
#include "ingestor/sections.h"

#include <algorithm>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {
Sections extract_opml_outline(std::string_view text)
{
    constexpr size_t DEEPEST = 64; // shown; what lies deeper isn't indented any further
    std::string outline;
    size_t depth = 0;
    for (XmlReader xml(text); xml.next();) {
        if (xml.is_end("outline"))
            depth -= depth > 0;
        if (!xml.opens("outline"))
            continue;
        std::string const indent(2 * std::min(depth, DEEPEST), ' ');
        if (xml.xml_attribute_value("text"))
            outline += indent + "- " + xml.attribute_text("text") + "\n";
        if (std::string const note = xml.attribute_text("_note"); !text::trim(note).empty())
            outline += indent + "  > " + std::string(text::trim(note)) + "\n";
        depth += xml.event() == XmlReader::Event::Start;
    }
    return pack_titled_blocks(std::vector {outline}, "OPML Outline");
}

Sections extract_enex_notes(std::string_view text)
{
    Sections notes;
    std::string title;
    std::string content;
    std::vector<std::string> tags;
    for (XmlReader xml(text); xml.next();) {
        if (xml.is_start("resource")) { // an attached file
            xml.skip_element();
        } else if (xml.is_start("note")) {
            title.clear();
            content.clear();
            tags.clear();
        } else if (xml.is_text_of("title")) {
            title += xml.text().value_or("");
        } else if (xml.is_text_of("tag")) {
            tags.emplace_back(text::trim(xml.text().value_or("")));
        } else if (xml.is_text_of("content")) {
            content += xml.text().value_or("");
        } else if (xml.is_end("note")) {
            std::string note = tags.empty() ? "" : "Tags: " + text::join(tags, ", ") + "\n\n";
            note += text::trim(formats::html_to_text(content));
            title = text::trim(title);
            if (!text::trim(note).empty())
                notes.push_back({title.empty() ? "Evernote Note" : "Note: " + title, formats::clean_text(note)});
        }
    }
    return notes;
}

// A picture or another file within a document, in Base64.
bool is_embedded_file(std::string_view value)
{
    constexpr size_t SHORTEST = 200, SHORTEST_LINE = 40;
    auto const has = [&](auto belongs) { return std::ranges::any_of(value, belongs); };
    std::string_view rest = value;
    return value.size() >= SHORTEST && text::next_word(rest).size() >= SHORTEST_LINE && has(text::is_ascii_lower)
        && has(text::is_ascii_upper) && has(text::is_ascii_digit) && std::ranges::all_of(value, [](char c) {
               return text::is_ascii_letter_or_digit(c) || text::is_ascii_space(c) || text::contains("+/=", c);
           });
}

Extraction extract_xml_text(std::string_view text)
{
    std::vector<std::string_view> open;
    std::string lines;
    XmlReader xml(text);
    while (xml.next()) {
        if (xml.event() == XmlReader::Event::Start) {
            open.push_back(xml.name());
        } else if (xml.event() == XmlReader::Event::End) {
            if (!open.empty())
                open.pop_back();
        } else if (xml.event() == XmlReader::Event::Text) {
            std::string const value = xml.text().value_or("");
            if (std::string_view const trimmed = text::trim(value); !trimmed.empty() && !is_embedded_file(trimmed))
                lines += (open.empty() ? "" : std::string(open.back()) + ": ") + std::string(trimmed) + "\n";
        }
    }
    if (xml.error())
        return fail(ErrorCode::Unreadable, "XML parse error: " + *xml.error());
    return markdown::extract_markdown(formats::clean_text(lines));
}
} // namespace

Extraction extract_xml(ByteView file)
{
    std::string const text = formats::decode_text(file).text;
    if (text::contains_ignoring_ascii_case(text, "<opml"))
        return extract_opml_outline(text);
    if (text::contains_ignoring_ascii_case(text, "<en-export"))
        return extract_enex_notes(text);
    if (text::contains(text, "<office:document "))
        return extract_flat_opendocument(text);
    return extract_xml_text(text);
}

} // namespace vembra::ingestor::extractors
