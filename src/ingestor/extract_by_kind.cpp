#include "ingestor/extract_by_kind.h"

#include "base/text.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/binary_strings.h"
#include "ingestor/extractors/code.h"
#include "ingestor/extractors/csv.h"
#include "ingestor/extractors/html_email.h"
#include "ingestor/extractors/markdown.h"
#include "ingestor/extractors/pdf.h"
#include "ingestor/extractors/pptx.h"
#include "ingestor/extractors/word.h"
#include "ingestor/extractors/xlsx.h"
#include "ingestor/format_detector.h"
#include "ingestor/ocr.h"
#include "rules/secrets.h"

#include <fmt/format.h>

namespace vembra::ingestor {

using Kind = records::DocumentSourceKind;

namespace {
struct Document {
    ByteView file;
    std::string_view path;
    bool strict;
};

Extraction extract_text(Document const& document)
{
    std::string const text = formats::clean_text(formats::decode_text(document.file).text);
    return extractors::markdown::extract_markdown(rules::redact_secrets(text));
}

Extraction extract_text_or_strings(Document const& document)
{
    return format_detector::looks_binary(document.file) ? extractors::binary_strings(document.file)
                                                        : extract_text(document);
}

Extraction extract_image(Document const& document)
{
    std::string const text = formats::clean_text(TRY(recognize_image_text(document.file)));
    if (text::trim(text).empty())
        return Sections();
    Sections sections = extractors::markdown::extract_markdown(text);
    for (size_t i = 0; i < sections.size(); ++i)
        sections[i].heading = i == 0 ? "Image (OCR)" : fmt::format("Image (OCR) (Part {})", i + 1);
    return sections;
}

// A locked PDF is stored all the same, so that the user learns why its text isn't found.
Extraction extract_pdf_or_say_locked(Document const& document)
{
    Extraction sections = extract_pdf(document.file);
    if (!sections && sections.error().code == ErrorCode::Locked)
        return Sections {{"Document Status",
            "This PDF is password-protected. Unlock or supply a decrypted copy to index its text."}};
    return sections;
}

template <auto extract> Extraction from_file(Document const& document)
{
    return extract(document.file);
}

// One row for each kind with a reader of its own. Documents of all other kinds are read as text.
struct Reader {
    Kind kind;
    Extraction (*extract)(Document const&);
};
constexpr Reader READERS[] = {
    {Kind::Pdf, extract_pdf_or_say_locked},
    {Kind::Docx, from_file<extractors::extract_zip_document>},
    {Kind::Pptx, from_file<extractors::extract_pptx_slides>},
    {Kind::Xlsx, from_file<extractors::xlsx::extract_xlsx>},
    {Kind::Csv, from_file<extractors::csv::extract_delimited_text>},
    {Kind::Code, [](Document const& d) -> Extraction { return extractors::code::chunk_source_code(d.file, d.path); }},
    {Kind::UiaViewport, extract_text},
    {Kind::Html, from_file<extractors::html_email::extract_html>},
    {Kind::Email, from_file<extractors::html_email::extract_email>},
    {Kind::Mhtml, from_file<extractors::html_email::extract_email>},
};
} // namespace

Extraction extract_by_kind(Kind kind, ByteView file, std::string_view path, bool strict)
{
    constexpr size_t DICOM_PREAMBLE = 132;
    if (kind == Kind::MedicalImagingMeta && file.size() < DICOM_PREAMBLE)
        return fail(ErrorCode::Unreadable, "Not a valid DICOM file (missing DICM magic at offset 128)");
    Document const document {file, path, strict};
    // Pictures count as diagrams, but not every diagram is a picture.
    if (format_detector::is_image(file, path))
        return extract_image(document);
    for (Reader const& reader : READERS) {
        if (reader.kind == kind)
            return reader.extract(document);
    }
    return extract_text_or_strings(document);
}

} // namespace vembra::ingestor
