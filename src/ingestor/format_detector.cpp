#include "ingestor/format_detector.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/compound_file.h"
#include "formats/text_decoding.h"
#include "formats/zip.h"
#include "rules/language.h"

#include <algorithm>
#include <initializer_list>

namespace vembra::ingestor::format_detector {

using Kind = records::DocumentSourceKind;
using namespace std::string_view_literals;

namespace {

using Words = std::initializer_list<std::string_view>;

bool has_json_word(std::string_view text, Words words)
{
    return std::any_of(words.begin(), words.end(), [&](std::string_view word) {
        for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
            if (at > 0 && text[at - 1] == '"' && text.substr(at + word.size()).starts_with('"'))
                return true;
        }
        return false;
    });
}

bool is_punctuation(char c)
{
    return c > ' ' && c < 0x7f && !text::is_ascii_letter_or_digit(c);
}

std::vector<std::string_view> first_lines(std::string_view text, size_t count)
{
    std::vector<std::string_view> result;
    while (!text.empty() && result.size() < count) {
        std::string_view const line = text.substr(0, text.find('\n'));
        result.push_back(line.ends_with('\r') ? line.substr(0, line.size() - 1) : line);
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return result;
}

// The beginning of a file as the rules for text see it.
struct Sample {
    ByteView window; // raw, behind a byte-order mark
    std::string text; // without leading white space
    std::string lower;
    std::string_view extension;

    bool is_called(Words extensions) const { return is_one_of(extension, extensions); }
};

constexpr size_t WINDOW_BYTES = 4'096;
constexpr size_t TEXT_BYTES = 8'192;

Sample sample_of(ByteView bytes, std::string_view extension)
{
    if (text_of(bytes).starts_with("\xef\xbb\xbf"))
        bytes = bytes.subspan(3);
    Sample sample {.window = bytes.first(std::min(bytes.size(), WINDOW_BYTES)), .extension = extension};
    sample.text = text::trim_start(text::repaired(text_of(bytes.first(std::min(bytes.size(), TEXT_BYTES)))));
    sample.lower = text::ascii_lower(sample.text);
    return sample;
}

// Lawyers' load files part their fields with 0x14 and quote them with thorns, in one byte or in UTF-8.
bool is_concordance_load_file(Sample const& s)
{
    std::string_view const window = text_of(s.window);
    if (!text::contains_any(window, {"\n", "\r"}) || window.find('\0') != window.npos)
        return false;
    auto const is_text = [](uint8_t b) {
        return (b >= 0x20 && b <= 0x7e) || text::contains("\t\n\r\x14\xae\xbe\xc2\xc3\xfe"sv, char(b));
    };
    if (size_t(std::count_if(s.window.begin(), s.window.end(), is_text)) * 4 < s.window.size() * 3)
        return false;
    bool const has_thorn = text::contains_any(window, {"\xfe", "\xc3\xbe"});
    return has_thorn
        && (text::contains(window, '\x14')
            || (s.is_called({"dat"}) && text::contains_any(window, {"\xae", "\xc2\xae"})));
}

bool is_hl7_message(Sample const& s)
{
    if (!s.text.starts_with("MSH") || s.text.size() < 8)
        return false;
    char const separator = s.text[3];
    return is_punctuation(separator) && std::all_of(s.text.begin() + 4, s.text.begin() + 8, [&](char c) {
        return is_punctuation(c) && c != separator;
    });
}

bool is_x12_interchange(Sample const& s)
{
    if (!s.text.starts_with("ISA") || s.text.size() < 106)
        return false;
    char const separator = s.text[3];
    char const end = s.text[105];
    return is_punctuation(separator) && (is_punctuation(end) || end == '\r' || end == '\n') && s.text[6] == separator
        && s.text[17] == separator;
}

bool is_opticon_load_file(Sample const& s)
{
    auto const lines = first_lines(s.lower, 5);
    return std::any_of(lines.begin(), lines.end(), [](std::string_view line) {
        auto const fields = text::split(line, ",");
        return fields.size() == 7 && text::trim(fields[3]) == "y"
            && text::contains_any(fields[2], {".tif", ".pdf", ".jpg"});
    });
}

bool is_clinical_record(Sample const& s)
{
    return text::contains_any(s.lower, {"<clinicaldocument", "urn:hl7-org:v3", "http://hl7.org/fhir"})
        || (text::contains(s.lower, '<') && text::contains(s.lower, "2.16.840.1.113883."));
}

bool is_fhir_json(Sample const& s)
{
    return text::contains(s.lower, '{') && has_json_word(s.lower, {"resourcetype"})
        && has_json_word(s.lower,
            {"bundle", "patient", "observation", "diagnosticreport", "encounter", "condition", "medicationrequest",
                "documentreference", "careplan", "allergyintolerance", "procedure"});
}

bool is_financial(Sample const& s)
{
    return text::starts_with_any(
               s.lower, {"ofxheader:", "!type:bank", "!type:ccard", "!type:invst", "!type:cash", "!type:oth"})
        || text::contains_any(s.lower,
            {"<ofx>", "urn:iso:std:iso:20022:tech:xsd:camt.", "urn:iso:std:iso:20022:tech:xsd:pain.", "<xbrl",
                "<ix:nonfraction"})
        || (text::contains(s.text, ":20:") && text::contains(s.text, ":25:")
            && text::contains_any(s.text, {":60F:", ":60M:", ":61:"}));
}

bool is_html(Sample const& s)
{
    Words const starts = {"<!doctype html", "<html"};
    return text::starts_with_any(s.lower, starts)
        || (s.lower.starts_with("<!--") && text::contains_any(s.lower, starts))
        || (s.is_called({"html", "htm"}) && text::contains_any(s.lower, {"<body", "<head", "<div"}));
}

bool is_drawing(Sample const& s)
{
    return s.lower.starts_with("<svg") || text::contains(s.lower, "<mxfile")
        || (text::contains(s.lower, "<svg")
            && (s.extension == "svg"
                || (text::starts_with_any(s.lower, {"<?xml", "<!doctype svg"})
                    && !text::contains_any(s.lower, {"<html", "<!doctype html"}))));
}

bool is_json_of_type(Sample const& s, std::string_view type)
{
    return text::contains(s.lower, '{') && has_json_word(s.lower, {"type"}) && has_json_word(s.lower, {type});
}

bool is_contact_or_calendar(Sample const& s)
{
    Words const starts = {"begin:vcard", "begin:vcalendar"};
    auto const lines = first_lines(s.lower, 10);
    return text::starts_with_any(s.lower, starts)
        || std::any_of(lines.begin(), lines.end(), [&](auto line) { return is_one_of(text::trim(line), starts); });
}

bool is_json_transcript(Sample const& s)
{
    return (s.extension == "json" || text::contains(s.lower, '{'))
        && has_json_word(s.lower, {"utterances", "transcript", "segments"})
        && has_json_word(s.lower, {"speaker", "speakername", "speaker_name", "participant"});
}

bool is_mail(Sample const& s)
{
    auto const lines = first_lines(s.lower, 20);
    auto const has_line = [&](Words starts) {
        return std::any_of(lines.begin(), lines.end(), [&](auto line) { return text::starts_with_any(line, starts); });
    };
    if (s.is_called({"", "mbox", "txt"}) && s.text.starts_with("From ")
        && has_line({"from:", "subject:", "date:", "message-id:"}))
        return true;
    return s.is_called({"", "eml", "txt"}) && has_line({"from:"}) && has_line({"subject:", "date:", "message-id:"});
}

struct TextRule {
    Kind kind;
    bool (*applies)(Sample const&);
};
// The first that applies decides, so their order matters.
constexpr TextRule TEXT_RULES[] = {
    {Kind::LegalLoadFile, is_concordance_load_file},
    {Kind::ClinicalRecord, is_hl7_message},
    {Kind::EdiTransaction, is_x12_interchange},
    {Kind::ClinicalRecord, is_clinical_record},
    {Kind::FinancialLedger, is_financial},
    {Kind::LegalLoadFile, [](Sample const& s) { return s.extension == "ptx"; }},
    {Kind::LegalLoadFile, is_opticon_load_file},
    {Kind::ClinicalRecord, is_fhir_json},
    {Kind::Html, is_html},
    {Kind::CadBim,
        [](Sample const& s) {
            return s.text.starts_with("ISO-10303-21;") || text::starts_with_any(s.lower, {"(kicad_sch", "(kicad_pcb"});
        }},
    {Kind::Screenplay,
        [](Sample const& s) {
            return text::contains_any(s.lower, {"<finaldraft", "<scrivenerproject"});
        }},
    {Kind::Diagram, is_drawing},
    {Kind::Geospatial,
        [](Sample const& s) {
            return text::contains_any(s.lower, {"<kml", "<gpx"});
        }},
    {Kind::Bibliography,
        [](Sample const& s) {
            return s.text.starts_with("TY  - ")
                || text::starts_with_any(s.lower, {"@article{", "@inproceedings{", "@book{", "@misc{"});
        }},
    {Kind::Geospatial, [](Sample const& s) { return is_json_of_type(s, "featurecollection"); }},
    {Kind::Diagram, [](Sample const& s) { return is_json_of_type(s, "excalidraw"); }},
    {Kind::Xml,
        [](Sample const& s) {
            return s.lower.starts_with("<?xml") && !s.is_called({"svg", "html", "htm", "docx", "xlsx", "pptx"});
        }},
    {Kind::Mhtml,
        [](Sample const& s) {
            return text::contains(s.lower, "mime-version:") && text::contains(s.lower, "multipart/related");
        }},
    {Kind::ContactCalendar, is_contact_or_calendar},
    {Kind::Transcript, [](Sample const& s) { return s.lower.starts_with("webvtt"); }},
    {Kind::Transcript, is_json_transcript},
    {Kind::Email, is_mail},
};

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
        if (text::contains_any(name, {"opendocument.text", "opendocument.spreadsheet", "opendocument.presentation"}))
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
    bool const takes_any_byte = is_one_of(decoded.encoding, {"windows-1252", "windows-1251", "iso-8859-2"});
    return is_sound && !takes_any_byte;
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
    Sample const sample = sample_of(bytes, extension);
    for (TextRule const& rule : TEXT_RULES) {
        if (rule.applies(sample))
            return rule.kind;
    }
    return std::nullopt;
}

Kind detect_zip_container(ByteView bytes, std::string_view extension)
{
    if (auto const kind = kind_of_zip_entries(bytes, extension))
        return *kind;
    return find_extension(ZIP_KINDS_BY_EXTENSION, extension).value_or(Kind::Docx);
}

Kind kind_of_document(ByteView content, std::string_view path)
{
    constexpr size_t SAMPLE_BYTES = 4096;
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
    ByteView const sample = bytes.first(std::min(bytes.size(), WINDOW_BYTES));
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
