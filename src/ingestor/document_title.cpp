#include "ingestor/document_title.h"

#include "base/text.h"
#include "formats/pdf_document.h"
#include "formats/pdf_layout.h"
#include "formats/pdf_text_string.h"
#include "formats/xml_reader.h"
#include "formats/zip.h"
#include "resolver/document_title.h"
#include "resolver/title_from_text.h"
#include "rules/text_quality.h"
#include "rules/text_repair.h"

#include <algorithm>

namespace vembra::ingestor {

namespace {
using Title = std::optional<std::string>;

// "title:" between the two "---" lines at the start of the file.
Title title_in_front_matter(std::vector<std::string_view> const& lines)
{
    auto line = std::ranges::find_if(lines, [](auto line) { return !text::trim(line).empty(); });
    if (line == lines.end() || text::trim(*line) != "---")
        return std::nullopt;
    for (++line; line != lines.end(); ++line) {
        std::string_view const trimmed = text::trim(*line);
        if (trimmed == "---" || trimmed == "...")
            break;
        if (!trimmed.starts_with("title:"))
            continue;
        std::string_view const value =
            text::trim(text::trim_chars(text::trim_chars(text::trim(trimmed.substr(6)), "\""), "'"));
        if (text::char_len(value) > 2)
            return std::string(value);
    }
    return std::nullopt;
}

Title title_in_heading(std::vector<std::string_view> const& lines)
{
    for (std::string_view const line : lines) {
        std::string_view const trimmed = text::trim(line);
        if (!trimmed.starts_with("# "))
            continue;
        std::string_view const value =
            text::trim(text::trim_chars(text::trim_chars(text::trim(trimmed.substr(2)), "*"), "`"));
        if (text::char_len(value) >= 3 && !value.starts_with('[') && !value.starts_with("!["))
            return std::string(value);
    }
    return std::nullopt;
}

Title title_in_markdown(ByteView content)
{
    if (!text::is_valid(text_of(content)))
        return std::nullopt;
    std::vector<std::string_view> const lines = text::lines(text_of(content));
    Title title = title_in_front_matter(lines);
    return title ? title : title_in_heading(lines);
}

// What the file says in its properties.
Title title_in_pdf_metadata(formats::pdf::Document& pdf, std::optional<std::string_view> stem)
{
    constexpr float CLEAN_ENOUGH = 0.6F;
    auto const& title = pdf.get(pdf.resolve(pdf.trailer().at("Info")), "Title");
    std::string const repaired =
        rules::repair_extracted_text(formats::pdf::decode_text_string(title.string().value_or("")));
    std::string_view const trimmed = text::trim(repaired);
    if (!resolver::is_meaningful_title(trimmed, stem) || rules::score_text_quality(trimmed) < CLEAN_ENOUGH)
        return std::nullopt;
    return std::string(trimmed);
}

Title meaningful_title_in(std::string_view text, std::optional<std::string_view> stem)
{
    Title title = resolver::title_from_text(text);
    return title && resolver::is_meaningful_title(*title, stem) ? title : std::nullopt;
}

// Sections have their paragraphs in one line each; a title stands in lines of its own.
Title title_on_first_page(formats::pdf::Document& pdf, std::optional<std::string_view> stem)
{
    constexpr float CLEAN_ENOUGH = 0.65F;
    if (pdf.pages().empty())
        return std::nullopt;
    formats::pdf::Page const& page = pdf.pages()[0];
    std::string const text = layout_text(formats::pdf::TextRunReader(pdf).read_page(page), page.width);
    if (rules::score_text_quality(text) < CLEAN_ENOUGH)
        return std::nullopt;
    std::string repaired;
    for (std::string_view const line : text::lines(text)) {
        if (std::string const mended = rules::repair_extracted_text(line); !text::trim(mended).empty())
            (repaired += mended) += '\n';
    }
    return meaningful_title_in(repaired, stem);
}

Title title_in_pdf(ByteView content, Sections const& sections, std::optional<std::string_view> stem)
{
    if (auto pdf = formats::pdf::Document::open(content)) {
        if (Title title = title_in_pdf_metadata(*pdf, stem))
            return title;
        if (Title title = title_on_first_page(*pdf, stem))
            return title;
    }
    return sections.empty() ? std::nullopt : meaningful_title_in(sections[0].text, stem);
}

Title title_in_docx(ByteView content, Sections const& sections, std::optional<std::string_view> stem)
{
    if (auto archive = formats::ZipArchive::open(content)) {
        Bytes const properties = archive->read_zip_entry("docProps/core.xml").value_or(Bytes());
        for (formats::XmlReader xml(text_of(properties)); xml.next();) {
            if (!xml.is_text_of("dc:title") && !xml.is_text_of("title"))
                continue;
            std::string const title = text::collapse_white_space(xml.text().value_or(""));
            if (resolver::is_meaningful_title(title, stem))
                return title;
        }
    }
    constexpr std::string_view SECTION = "Section: ";
    if (sections.empty() || !sections[0].heading || !sections[0].heading->starts_with(SECTION))
        return std::nullopt;
    std::string_view const title = text::trim(std::string_view(*sections[0].heading).substr(SECTION.size()));
    return resolver::is_meaningful_title(title, stem) ? Title(title) : std::nullopt;
}
} // namespace

std::string document_title(
    std::string_view path, ByteView content, Sections const& sections, std::optional<std::string> const& window_title)
{
    auto const name = resolver::file_name_of(path);
    std::string const stem = name ? text::lower(name->stem) : std::string();
    // Cover letters are told apart by whom they are for, which only their names say.
    if (!name || stem.starts_with("cover letter") || text::contains(stem, "cover_letter"))
        return resolver::document_title_from_path(path);

    Title title;
    if (window_title)
        title = resolver::title_from_viewer_window(*window_title, name->stem);
    if (title || content.empty())
        return title ? *title : resolver::document_title_from_path(path);
    if (name->extension == "pdf" || text_of(content).starts_with("%PDF"))
        title = title_in_pdf(content, sections, name->stem);
    else if (name->extension == "docx")
        title = title_in_docx(content, sections, name->stem);
    else if (name->extension == "md" || name->extension == "markdown")
        title = title_in_markdown(content);
    return title ? *title : resolver::document_title_from_path(path);
}

} // namespace vembra::ingestor
