#include "ingestor/extract_by_kind.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/code/code.h"
#include "ingestor/extractors/data/binary_strings.h"
#include "ingestor/extractors/data/csv.h"
#include "ingestor/extractors/data/notebook_data.h"
#include "ingestor/extractors/data/xml_documents.h"
#include "ingestor/extractors/mail/contacts.h"
#include "ingestor/extractors/mail/html_email.h"
#include "ingestor/extractors/mail/mailbox.h"
#include "ingestor/extractors/office/legacy_office.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/extractors/office/opendocument.h"
#include "ingestor/extractors/office/pdf.h"
#include "ingestor/extractors/office/pptx.h"
#include "ingestor/extractors/office/rtf.h"
#include "ingestor/extractors/office/word.h"
#include "ingestor/extractors/office/xlsx.h"
#include "ingestor/extractors/professions/clinical.h"
#include "ingestor/extractors/professions/diagrams.h"
#include "ingestor/extractors/professions/dicom.h"
#include "ingestor/extractors/professions/engineering.h"
#include "ingestor/extractors/professions/finance.h"
#include "ingestor/extractors/professions/legal.h"
#include "ingestor/extractors/professions/maps.h"
#include "ingestor/extractors/professions/x12.h"
#include "ingestor/extractors/writing/bibliography.h"
#include "ingestor/extractors/writing/epub.h"
#include "ingestor/extractors/writing/markdown.h"
#include "ingestor/extractors/writing/markup.h"
#include "ingestor/extractors/writing/screenplay.h"
#include "ingestor/extractors/writing/transcript.h"
#include "ingestor/format_detector.h"
#include "ingestor/ocr.h"
#include "ingestor/sections.h"
#include "rules/secrets.h"

#include <fmt/format.h>

namespace vembra::ingestor {

using Kind = records::DocumentSourceKind;

namespace {
struct Document {
    Kind kind;
    ByteView file;
    std::string_view path;
    bool strict;
};

Extraction read_text(Document const& document)
{
    std::string const text = formats::read_text(document.file);
    ExtractedDocument result = extractors::markdown::extract_markdown(rules::redact_secrets(text));
    if (document.kind == Kind::Markdown)
        result.titles = extractors::markdown::titles_in(text);
    return result;
}

Extraction read_text_or_strings(Document const& document)
{
    return format_detector::looks_binary(document.file) ? extractors::binary_strings(document.file)
                                                        : read_text(document);
}

Extraction read_image(Document const& document)
{
    std::string const text = formats::clean_text(TRY(recognize_image_text(document.file)));
    if (text::trim(text).empty())
        return Sections();
    Sections sections = extractors::markdown::extract_markdown(text);
    for (size_t i = 0; i < sections.size(); ++i) {
        sections[i].heading = i == 0 ? "Image (OCR)" : fmt::format("Image (OCR) (Part {})", i + 1);
        sections[i].is_recognized = true;
    }
    return sections;
}

// A locked PDF is stored all the same, so that the user learns why its text isn't found.
Extraction read_pdf(Document const& document)
{
    Extraction result = extract_pdf(document.file);
    if (!result && result.error().code == ErrorCode::Locked)
        return Sections {{"Document Status",
            "This PDF is password-protected. Unlock or supply a decrypted copy to index its text."}};
    return result;
}

Extraction read_email(Document const& document)
{
    if (extractors::mailbox::is_mailbox(document.file, document.path)) {
        ExtractedDocument result = extractors::mailbox::extract_mailbox(document.file);
        if (!result.sections.empty())
            return result;
    }
    return extractors::html_email::extract_email(document.file);
}

// The programs keep their text in a form of their own, and beside it a PDF to look at.
Extraction read_iwork(Document const& document)
{
    formats::ZipArchive archive = TRY(extractors::open_office_archive(document.file, "Apple iWork"));
    auto const preview = archive.read_zip_entry("QuickLook/Preview.pdf");
    if (preview)
        return read_pdf({document.kind, *preview, document.path, document.strict});
    ExtractedDocument result;
    result.warnings.emplace_back(
        "This document holds no preview, so its text can't be read. Export it as PDF or Word.");
    return result;
}

template <auto extract> Extraction from_file(Document const& document)
{
    return extract(document.file);
}
template <auto extract> Extraction from_file_and_path(Document const& document)
{
    return extract(document.file, document.path);
}
template <auto extract> Extraction from_file_and_rules(Document const& document)
{
    return extract(document.file, document.strict);
}

// Some kinds come in more forms than their reader knows. Of such a file, the text is kept as it stands.
template <auto read> Extraction or_as_text(Document const& document)
{
    Extraction result = read(document);
    if (!result || !result->sections.empty())
        return result;
    bool const is_xml = text::trim_start(text_of(document.file)).starts_with('<');
    return is_xml ? from_file<extractors::extract_xml>(document) : read_text_or_strings(document);
}

// One row for each kind. A reader is a function in extractors/ that makes an ExtractedDocument from the bytes of a
// file. Whoever changes what it gives counts its version up: files that an older version read are read again when they
// are next met.
struct Reader {
    Kind kind;
    unsigned version;
    Extraction (*read)(Document const&);
};
constexpr Reader READERS[] = {
    {Kind::Pdf, 11, read_pdf},
    {Kind::Docx, 5, from_file<extractors::extract_zip_document>},
    {Kind::Pptx, 3, from_file<extractors::extract_pptx_slides>},
    {Kind::Xlsx, 3, from_file<extractors::xlsx::extract_xlsx>},
    {Kind::Csv, 2, from_file<extractors::csv::extract_delimited_text>},
    {Kind::Code, 2, from_file_and_path<extractors::code::chunk_source_code>},
    {Kind::Markdown, 3, read_text_or_strings},
    {Kind::UiaViewport, 2, read_text},
    {Kind::PlainText, 2, read_text_or_strings},
    {Kind::LegacyOffice, 3, from_file<extractors::legacy_office::extract_legacy_document>},
    {Kind::Rtf, 2, from_file<extractors::rtf::extract_rtf>},
    {Kind::Html, 4, from_file<extractors::html_email::extract_html>},
    {Kind::Xml, 3, from_file<extractors::extract_xml>},
    {Kind::OpenDocument, 5, from_file<extractors::extract_opendocument>},
    {Kind::Epub, 4, from_file<extractors::extract_epub>},
    {Kind::Email, 5, read_email},
    {Kind::Mhtml, 4, from_file<extractors::html_email::extract_email>},
    {Kind::Notebook, 1, from_file<extractors::notebook_data::extract_notebook>},
    {Kind::StructuredData, 1, from_file_and_path<extractors::notebook_data::extract_structured_data>},
    {Kind::RichMarkup, 2, from_file_and_path<extractors::markup::extract_rich_markup>},
    {Kind::AppleIwork, 1, read_iwork},
    {Kind::ContactCalendar, 2, from_file<extractors::crm_comms::extract_vcard_ical>},
    {Kind::Transcript, 1, from_file<extractors::crm_comms::read_transcript>},
    {Kind::ClinicalRecord, 1, or_as_text<from_file<extractors::healthcare::extract_clinical_document>>},
    {Kind::MedicalImagingMeta, 1, from_file_and_rules<extractors::healthcare::read_dicom_header>},
    {Kind::EdiTransaction, 1, or_as_text<from_file<extractors::healthcare::read_x12>>},
    {Kind::LegalLoadFile, 1, or_as_text<from_file<extractors::legal::extract_legal_load_file>>},
    {Kind::FinancialLedger, 3, or_as_text<from_file_and_rules<extractors::finance::extract_financial_document>>},
    {Kind::CadBim, 1, from_file<extractors::engineering_gis::extract_model>},
    {Kind::Geospatial, 1, from_file<extractors::engineering_gis::extract_map>},
    {Kind::Screenplay, 1, from_file_and_path<extractors::writers_academic::extract_writing_document>},
    {Kind::Bibliography, 1, or_as_text<from_file<extractors::writers_academic::extract_bibliography>>},
    {Kind::Diagram, 1, from_file<extractors::diagrams::extract_diagram>},
};
static_assert(std::ranges::equal(READERS, std::views::iota(0, 33), {}, [](Reader const& r) { return int(r.kind); }));
constexpr unsigned IMAGE_READER_VERSION = 1;
} // namespace

Extraction extract_by_kind(Kind kind, ByteView file, std::string_view path, bool strict)
{
    constexpr size_t DICOM_PREAMBLE = 132;
    if (kind == Kind::MedicalImagingMeta && file.size() < DICOM_PREAMBLE)
        return fail(ErrorCode::Unreadable, "Not a valid DICOM file (missing DICM magic at offset 128)");
    if (file.empty())
        return Sections();
    Document const document {kind, file, path, strict};
    // Pictures count as diagrams, but not every diagram is a picture.
    Extraction result =
        format_detector::is_image(file, path) ? read_image(document) : READERS[size_t(kind)].read(document);
    if (!result)
        return result;
    for (ExtractedSection& section : result->sections) {
        if (!text::is_valid(section.text)) // it could be stored, but never be read again
            section.text = text::repaired(section.text);
    }
    if (kind != Kind::Csv) // rows of great tables are many, so more of them stand together
        cut_long_sections(result->sections);
    return result;
}

std::string reader_of(Kind kind, ByteView file, std::string_view path)
{
    if (format_detector::is_image(file, path))
        return fmt::format("image {}", IMAGE_READER_VERSION);
    return fmt::format("{} {}", records::name_of(kind), READERS[size_t(kind)].version);
}

} // namespace vembra::ingestor
