#include "ingestor/format_detector.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/compound_file.h"
#include "formats/text_decoding.h"
#include "formats/zip.h"
#include "ingestor/text_signatures.h"
#include "rules/language.h"

#include <algorithm>

namespace vembra::ingestor::format_detector {

using Kind = records::DocumentSourceKind;
using namespace std::string_view_literals;

namespace {
constexpr size_t SAMPLE_BYTES = 4'096;

constexpr std::string_view PNG = "\x89PNG\r\n\x1a\n";
constexpr std::string_view JPEG = "\xff\xd8\xff";
bool is_webp(std::string_view bytes)
{
    return bytes.size() >= 12 && bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WEBP";
}
bool is_tiff(std::string_view bytes)
{
    return text::starts_with_any(bytes, {"II*\0"sv, "MM\0*"sv});
}

struct NamedKind {
    Kind kind;
    std::string_view extensions;
};
constexpr NamedKind KINDS_BY_EXTENSION[] = {
    {Kind::Pdf, "pdf"},
    {Kind::Docx, "docx docm dotx"},
    {Kind::Pptx, "pptx pptm ppsx"},
    {Kind::Xlsx, "xlsx xlsm xltx"},
    {Kind::LegacyOffice, "doc ppt xls msg wpd"},
    {Kind::Rtf, "rtf"},
    {Kind::OpenDocument, "odt ods odp"},
    {Kind::Epub, "epub"},
    {Kind::AppleIwork, "pages numbers key"},
    {Kind::Csv, "csv tsv"},
    {Kind::Markdown, "md markdown"},
    {Kind::Html, "html htm"},
    {Kind::Mhtml, "mht mhtml"},
    {Kind::Xml, "xml opml enex"},
    {Kind::Email, "eml mbox"},
    {Kind::ContactCalendar, "vcf ics"},
    {Kind::Transcript, "vtt srt"},
    {Kind::ClinicalRecord, "hl7 ccda"},
    {Kind::MedicalImagingMeta, "dcm"},
    {Kind::EdiTransaction, "edi x12 837 835 270 271 810 850"},
    {Kind::LegalLoadFile, "opt ptx"},
    {Kind::FinancialLedger, "ofx qfx qif mt940 sta xbrl"},
    {Kind::CadBim, "dxf stp step ifc stl kicad_sch kicad_pcb"},
    {Kind::Geospatial, "geojson kml gpx"},
    {Kind::Screenplay, "fdx fountain scrivx"},
    {Kind::Bibliography, "bib ris"},
    {Kind::Diagram, "svg drawio dio excalidraw mmd puml dot png jpg jpeg webp bmp tif tiff"},
    {Kind::Notebook, "ipynb"},
    {Kind::StructuredData, "json jsonl yaml yml toml parquet har"},
    {Kind::RichMarkup, "tex rst adoc org"},
    {Kind::PlainText, "txt text log"},
};
// For a ZIP archive whose entries tell nothing.
constexpr NamedKind ZIP_KINDS_BY_EXTENSION[] = {
    {Kind::Pptx, "pptx ppt pptm ppsx"},
    {Kind::Xlsx, "xlsx xls xlsm xltx"},
    {Kind::OpenDocument, "odt ods odp"},
    {Kind::Epub, "epub"},
    {Kind::AppleIwork, "pages numbers key"},
};

template <size_t N> std::optional<Kind> find_extension(NamedKind const (&table)[N], std::string_view extension)
{
    for (NamedKind const& row : table) {
        auto const extensions = text::split(row.extensions, " ");
        if (is_one_of(extension, extensions))
            return row.kind;
    }
    return std::nullopt;
}

std::optional<Kind> kind_of_zip_entries(ByteView bytes, std::string_view extension)
{
    auto archive = formats::ZipArchive::open(bytes);
    if (!archive)
        return std::nullopt;
    if (auto const type = archive->read_zip_entry("mimetype", 512)) {
        std::string const name = text::ascii_lower(text_of(*type));
        if (text::contains(name, "application/epub+zip"))
            return Kind::Epub;
        if (text::contains(name, "vnd.oasis.opendocument"))
            return Kind::OpenDocument;
    }
    constexpr std::pair<std::string_view, Kind> MAIN_ENTRIES[] = {
        {"word/document.xml", Kind::Docx},
        {"xl/workbook.xml", Kind::Xlsx},
        {"ppt/presentation.xml", Kind::Pptx},
        {"META-INF/container.xml", Kind::Epub},
        {"QuickLook/Preview.pdf", Kind::AppleIwork},
    };
    for (auto const& [name, kind] : MAIN_ENTRIES) {
        if (archive->has(name))
            return kind;
    }
    if (archive->has("content.xml") && is_one_of(extension, {"odt", "ods", "odp"}))
        return Kind::OpenDocument;
    return std::nullopt;
}

// Chinese and Japanese have few blanks, and in the encodings before UTF-8 most of their bytes are above ASCII.
bool is_east_asian_text(ByteView sample)
{
    constexpr std::string_view REPLACEMENT = "\ufffd";
    formats::DecodedText const decoded = formats::decode_text(sample);
    size_t const fault = decoded.text.find(REPLACEMENT);
    bool const is_sound = fault == decoded.text.npos || fault + REPLACEMENT.size() == decoded.text.size();
    return is_sound && is_one_of(decoded.encoding, {"shift_jis", "euc-jp", "gbk", "big5", "euc-kr"});
}

} // namespace

std::optional<Kind> detect_format(ByteView bytes, std::string_view extension)
{
    std::string_view const raw = text_of(bytes);
    if (raw.empty())
        return std::nullopt;
    if (raw.size() >= 132 && raw.substr(128, 4) == "DICM")
        return Kind::MedicalImagingMeta;
    if (raw.starts_with("\xffWPC") || formats::is_compound_file(bytes))
        return Kind::LegacyOffice;
    if (raw.starts_with("{\\rtf"))
        return Kind::Rtf;
    if (raw.starts_with("%PDF"))
        return Kind::Pdf;
    if (raw.starts_with("PK\3\4"))
        return detect_zip_container(bytes, extension);
    if (raw.starts_with("PAR1") || extension == "parquet")
        return Kind::StructuredData;
    if (text::starts_with_any(raw, {PNG, JPEG}) || is_webp(raw))
        return Kind::Diagram;
    if (raw.starts_with("BM") && raw.size() >= 14 && extension == "bmp")
        return Kind::Diagram;
    if (is_tiff(raw) && is_one_of(extension, {"tif", "tiff", ""}))
        return Kind::Diagram;
    return kind_of_text(bytes, extension);
}

Kind detect_zip_container(ByteView bytes, std::string_view extension)
{
    if (auto const kind = kind_of_zip_entries(bytes, extension))
        return *kind;
    return find_extension(ZIP_KINDS_BY_EXTENSION, extension).value_or(Kind::Docx);
}

Kind kind_of_document(ByteView content, std::string_view path)
{
    std::string const extension = extension_of(path);
    if (text_of(content).starts_with("PK\3\4"))
        return detect_zip_container(content, extension); // its list of entries stands at its end
    return detect_format(content.first(std::min(content.size(), SAMPLE_BYTES)), extension).value_or(kind_of_path(path));
}

Kind kind_of_path(std::string_view path)
{
    std::string const name = text::lower(text::file_name(path));
    if (is_one_of(name,
            {"cmakelists.txt", "dockerfile", "containerfile", "makefile", "gnumakefile", "gemfile", "rakefile",
                "jenkinsfile"}))
        return Kind::Code;
    if (auto const kind = find_extension(KINDS_BY_EXTENSION, extension_of(name)))
        return *kind;
    return rules::language_for_path(path) ? Kind::Code : Kind::PlainText;
}

bool is_image(ByteView bytes, std::string_view path)
{
    std::string_view const raw = text_of(bytes);
    if (text::starts_with_any(raw, {PNG, JPEG}) || is_webp(raw) || is_tiff(raw))
        return true;
    // A text may begin with "BM", too; the place of the pixels tells a bitmap.
    if (raw.starts_with("BM") && raw.size() >= 14 && formats::little_endian(bytes, 10, 4) <= raw.size())
        return true;
    return is_one_of(extension_of(path), {"png", "jpg", "jpeg", "webp", "bmp", "tif", "tiff"});
}

bool looks_binary(ByteView bytes)
{
    std::string_view const raw = text_of(bytes);
    if (raw.size() < 16 || text::starts_with_any(raw, {"\xff\xfe", "\xfe\xff"}))
        return false;
    ByteView const sample = bytes.first(std::min(bytes.size(), SAMPLE_BYTES));
    size_t const size = sample.size();
    size_t nul = 0;
    size_t control = 0;
    size_t high = 0;
    size_t white = 0;
    size_t readable[2] = {}; // at even and at odd places
    for (size_t i = 0; i < size; ++i) {
        uint8_t const b = sample[i];
        bool const is_white = b == '\t' || b == '\n' || b == '\r' || b == ' ';
        nul += b == 0;
        control += (b > 0 && b < 0x20 && !is_white) || b == 0x7f;
        high += b >= 0x80;
        white += is_white;
        readable[i % 2] += is_white || (b > ' ' && b < 0x7f);
    }
    bool const is_utf16 = nul * 3 >= size && std::max(readable[0], readable[1]) * 10 >= (size - size / 2) * 8;
    if (is_utf16)
        return false;
    if ((nul + control) * 20 > size)
        return true;
    // The sample's end may cut a character of a text in two.
    return high * 2 > size && white * 50 < size && !text::is_valid(raw.substr(0, text::char_boundary(raw, size)))
        && !is_east_asian_text(sample);
}

std::string extension_of(std::string_view path)
{
    std::string_view const name = text::file_name(path);
    size_t const dot = name.rfind('.');
    return dot == name.npos ? "" : text::lower(name.substr(dot + 1));
}

} // namespace vembra::ingestor::format_detector
