#include "ingestor/extractors/office/word.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "formats/zip.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/extractors/office/word_body.h"
#include "ingestor/extractors/office/word_styles.h"

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {

std::string header_or_footer_text(std::string_view part)
{
    std::string result;
    for (XmlReader xml(part); xml.next();) {
        if (xml.event() == XmlReader::Event::Start && is_left_out(xml.name()))
            xml.skip_element();
        else if (xml.is_start("w:p") || xml.is_end("w:p")) // a text box stands within another paragraph
            result += result.empty() || result.ends_with('\n') ? "" : "\n";
        else if (xml.opens())
            result += text_of_mark(xml.name());
        else if (xml.is_text_of("w:t"))
            result += xml.text().value_or("");
    }
    return std::string(text::trim(result));
}

// Most documents repeat one header in several parts.
std::string all_headers_or_footers(formats::ZipArchive& archive, std::string_view prefix)
{
    std::vector<std::string> texts;
    for (std::string const& name : archive.names_like(prefix, ".xml")) {
        std::string text = header_or_footer_text(read_part(archive, name));
        if (!text.empty())
            add_new(texts, std::move(text));
    }
    return text::join(texts, "\n");
}

// The run text of each element with this name, handed on together with the element's start tag.
template <typename Note> void each_note(std::string_view part, std::string_view element, Note&& note)
{
    std::string label;
    std::string text;
    bool is_open = false;
    for (XmlReader xml(part); xml.next();) {
        if (xml.is_start(element)) {
            is_open = true;
            text.clear();
            label = note.label(xml);
        } else if (xml.is_end(element)) {
            is_open = false;
            if (std::string_view const trimmed = text::trim(text); !trimmed.empty() && !label.empty())
                note.lines.push_back(label + std::string(trimmed));
        } else if (xml.event() == XmlReader::Event::Start && is_left_out(xml.name())) {
            xml.skip_element();
        } else if (xml.is_end("w:p") && is_open) {
            text += ' ';
        } else if (xml.opens() && is_open) {
            text += text_of_mark(xml.name());
        } else if (xml.is_text_of("w:t") && is_open) {
            text += xml.text().value_or("");
        }
    }
}

struct Notes {
    std::vector<std::string> lines;
    bool counts_from_minus_one = false;

    // Two separators come first: 0 and 1, or -1 and 0 when Word wrote the file.
    std::string label(XmlReader const& xml)
    {
        std::string_view const id = xml.xml_attribute_value("w:id").value_or("");
        counts_from_minus_one |= id == "-1";
        bool const is_separator = id == "-1" || id == "0" || (id == "1" && !counts_from_minus_one);
        return is_separator ? "" : "[" + std::string(id) + "] ";
    }
};
struct Comments {
    std::vector<std::string> lines;
    static std::string label(XmlReader const& xml)
    {
        return std::string(xml.xml_attribute_value("w:author").value_or("Reviewer")) + ": ";
    }
};

template <typename Kind>
std::string notes_text(formats::ZipArchive& archive, std::string_view part, std::string_view element)
{
    Kind notes;
    each_note(read_part(archive, part), element, notes);
    return text::join(notes.lines, "\n");
}

std::string diagrams_text(formats::ZipArchive& archive)
{
    std::vector<std::string> texts;
    for (std::string const& name : archive.names_like("word/diagrams/data", ".xml")) {
        if (std::string text = drawingml_value_list(read_part(archive, name)); !text.empty())
            texts.push_back(std::move(text));
    }
    return text::join(texts, "\n");
}

// "[+] (Ann, 2024-01-02T03:04:05Z): inserted text"
std::string change_label(XmlReader const& xml)
{
    std::string_view const author = xml.xml_attribute_value("w:author").value_or("");
    std::string_view const date = xml.xml_attribute_value("w:date").value_or("");
    if (author.empty() && date.empty())
        return "";
    std::string label = xml.name() == "w:ins" ? "[+]" : "[-]";
    if (!author.empty())
        (label += " (") += std::string(author) + (date.empty() ? "" : ", ") + std::string(date) + ")";
    return label + ": ";
}

std::string tracked_changes_text(std::string_view document)
{
    std::vector<std::string> lines;
    if (!text::contains(document, "<w:del") && !text::contains(document, "<w:ins"))
        return "";
    std::string label; // of the open change
    std::string text;
    size_t depth = 0;
    for (XmlReader xml(document); xml.next();) {
        if (label.empty()) {
            if (xml.is_start("w:ins") || xml.is_start("w:del")) {
                label = change_label(xml);
                depth = xml.depth();
                text.clear();
            }
        } else if (xml.is_text_of("w:t") || xml.is_text_of("w:delText")) {
            text += xml.text().value_or("");
        } else if (xml.event() == XmlReader::Event::End && xml.depth() < depth) {
            if (std::string_view const trimmed = text::trim(text); !trimmed.empty())
                lines.push_back(label + std::string(trimmed));
            label.clear();
        }
    }
    return lines.empty() ? "" : "## Tracked Changes (Redlines)\n" + text::join(lines, "\n");
}

// Word on the web also writes "word/document2.xml".
std::string main_part(formats::ZipArchive const& archive)
{
    std::string const usual = "word/document.xml";
    auto const others = archive.has(usual) ? std::vector<std::string>() : archive.names_like("word/document", ".xml");
    return others.empty() ? usual : others.front();
}

std::optional<std::string> title_in_properties(formats::ZipArchive& archive)
{
    std::string const properties = read_part(archive, "docProps/core.xml");
    for (XmlReader xml(properties); xml.next();) {
        if (xml.is_text_of("dc:title") || xml.is_text_of("title"))
            return text::collapse_white_space(xml.text().value_or(""));
    }
    return std::nullopt;
}

} // namespace

Extraction extract_zip_document(ByteView bytes)
{
    formats::ZipArchive archive = TRY(open_office_archive(bytes, ".docx"));
    auto const part = archive.read_zip_entry(main_part(archive));
    if (!part)
        return fail(part.error().prefixed("Failed to read word/document.xml: "));
    std::string const document = formats::decode_text(*part).text;
    WordStyles styles(read_part(archive, "word/styles.xml"), read_part(archive, "word/numbering.xml"));
    ExtractedDocument result = TRY(extract_word_body(document, styles));
    if (auto title = title_in_properties(archive))
        result.titles.insert(result.titles.begin(), std::move(*title));

    std::pair<char const*, std::string> const supplements[] = {
        {"Header", all_headers_or_footers(archive, "word/header")},
        {"Footer", all_headers_or_footers(archive, "word/footer")},
        {"Footnotes", notes_text<Notes>(archive, "word/footnotes.xml", "w:footnote")},
        {"Endnotes", notes_text<Notes>(archive, "word/endnotes.xml", "w:endnote")},
        {"Comments", notes_text<Comments>(archive, "word/comments.xml", "w:comment")},
        {"Diagram", diagrams_text(archive)},
        {"Tracked Changes (Redlines)", tracked_changes_text(document)},
    };
    for (auto const& [heading, text] : supplements) {
        if (!text.empty())
            result.sections.push_back({heading, text});
    }
    return result;
}

} // namespace vembra::ingestor::extractors
