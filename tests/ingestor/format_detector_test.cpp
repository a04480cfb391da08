#include "ingestor/format_detector.h"
#include "support/repeated.h"
#include "support/zip_files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor::format_detector;
using namespace std::string_view_literals;
using test::repeated;
using Kind = records::DocumentSourceKind;

namespace {

std::string named(std::optional<Kind> kind)
{
    return kind ? std::string(records::name_of(*kind)) : "none";
}
std::string detected(std::string_view bytes, std::string_view extension)
{
    return named(detect_format(bytes_of(bytes), extension));
}

} // namespace

TEST(FormatDetector, believes_the_content)
{
    struct Case {
        std::string bytes;
        std::string_view extension;
        std::string_view kind;
    };
    Case const cases[] = {
        {"", "txt", "none"},
        {"Just words.", "txt", "none"},
        {"RIFF", "", "none"},
        {std::string(128, 'x') + "DICM", "txt", "medicalImagingMeta"},
        {"\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1", "txt", "legacyOffice"},
        {"\xffWPC", "", "legacyOffice"},
        {"{\\rtf1", "doc", "rtf"},
        {"%PDF-1.4", "txt", "pdf"},
        {"anything", "parquet", "structuredData"},
        {"\xff\xd8\xff\xe0", "jpg", "diagram"},
        {"BM" + std::string(20, 1), "bmp", "diagram"},
        {"BM" + std::string(20, 1), "dat", "none"},
        {"\xfe"
         "DOCID\xfe\x14\xfe"
         "TEXT\xfe\n\xfe"
         "1\xfe\x14\xfe"
         "a\xfe\n",
            "txt", "legalLoadFile"},
        {"A1,VOL1,img/A1.tif,Y,,,2\n", "txt", "legalLoadFile"},
        {"MSH|^~\\&|LAB", "", "clinicalRecord"},
        {"MSH|^~|&|LAB", "", "none"},
        {"ISA*00*" + std::string(10, ' ') + "*" + std::string(87, 'x') + "~", "", "ediTransaction"},
        {R"({"resourceType": "Patient"})", "json", "clinicalRecord"},
        {":20:X\n:25:Y\n:60F:Z", "txt", "financialLedger"},
        {"\xef\xbb\xbf\n <!DOCTYPE html><p>", "txt", "html"},
        {"Return-Path: <a@b>\nReceived: from x\n", "host:2,s", "email"},
        {"Received: 3 boxes\nFrom: Ann\n", "notes", "none"},
        {"<!-- licence --><html>", "xml", "html"},
        {"<p><body>", "htm", "html"},
        {"<?xml version='1.0'?><svg/>", "xml", "diagram"},
        {"<?xml version='1.0'?><kml/>", "xml", "geospatial"},
        {R"({"type": "FeatureCollection"})", "json", "geospatial"},
        {R"({"type": "excalidraw"})", "json", "diagram"},
        {"TY  - JOUR", "", "bibliography"},
        {"<?xml version='1.0'?><a/>", "", "xml"},
        {"MIME-Version: 1.0\nContent-Type: multipart/related", "", "mhtml"},
        {"\n\nBEGIN:VCALENDAR\r\n", "txt", "contactCalendar"},
        {R"({"segments": [{"speaker": "A"}]})", "", "transcript"},
        {"From bob Mon\nSubject: x", "", "email"},
        {"From bob to alice\n", "txt", "none"},
        {"Received: x\r\nFrom: a\r\nDate: b\r\n", "eml", "email"},
        {"From: a\nDate: b\n", "md", "none"},
    };
    for (Case const& c : cases)
        EXPECT_EQ(detected(c.bytes, c.extension), c.kind) << c.bytes << " ." << c.extension;
}

TEST(FormatDetector, tells_zip_containers_by_their_entries)
{
    auto const kind = [](std::vector<std::pair<std::string, std::string>> entries, std::string_view extension) {
        return named(detect_zip_container(test::make_zip(entries), extension));
    };
    EXPECT_EQ(kind({{"mimetype", "application/epub+zip"}, {"word/document.xml", ""}}, ""), "epub");
    EXPECT_EQ(kind({{"mimetype", "application/vnd.oasis.opendocument.text"}}, "zip"), "openDocument");
    EXPECT_EQ(kind({{"xl/workbook.xml", ""}}, "docx"), "xlsx");
    EXPECT_EQ(kind({{"content.xml", ""}}, "odt"), "openDocument");
    EXPECT_EQ(kind({{"readme", ""}}, "zip"), "docx");
    EXPECT_EQ(detected("PK\3\4 and the rest lies elsewhere", "pptm"), "pptx"); // only the head of a long file
}

TEST(FormatDetector, falls_back_to_the_name)
{
    std::pair<std::string_view, std::string_view> const cases[] = {
        {"C:\\x\\Report.PDF", "pdf"},
        {"src/CMakeLists.txt", "code"},
        {"main.rs", "code"},
        {"notes", "plainText"},
        {"a.b/notes", "plainText"},
        {"x.835", "ediTransaction"},
        {"x.zzz", "plainText"},
        {"x.yaml", "structuredData"},
    };
    for (auto const& [path, kind] : cases)
        EXPECT_EQ(named(kind_of_path(path)), kind) << path;
}

TEST(FormatDetector, knows_images_from_texts_that_begin_alike)
{
    EXPECT_FALSE(is_image(bytes_of("BMW builds cars in Munich."), "a.txt"));
    EXPECT_TRUE(is_image(bytes_of("BM\x1e\0\0\0\0\0\0\0\x1a\0\0\0\x0c\0\0\0\1\0\1\0\1\0\x18\0\0\0\0\0"sv), "scan.dat"));
    EXPECT_TRUE(is_image(bytes_of("II*\0 tiff"sv), "a"));
    EXPECT_TRUE(is_image({}, "photo.JPG"));
}

TEST(FormatDetector, tells_binary_content_from_text)
{
    std::string utf16;
    for (char c : "A text without a mark at its beginning"sv)
        (utf16 += c) += '\0';
    EXPECT_FALSE(looks_binary(bytes_of(utf16)));
    EXPECT_FALSE(looks_binary(bytes_of('\0' + utf16)));
    EXPECT_FALSE(looks_binary(bytes_of(repeated("\x82\xb1\x82\xf1\x82\xc9\x82\xbf\x82\xcd", 401)))); // Shift_JIS
    EXPECT_FALSE(looks_binary(bytes_of("\0\0\0\0"sv)));
    EXPECT_FALSE(looks_binary(bytes_of(std::string(97, 'x') + std::string(3, '\0'))));
    EXPECT_TRUE(looks_binary(bytes_of(std::string(94, 'x') + std::string(6, '\0'))));
    EXPECT_FALSE(looks_binary(bytes_of(repeated("漢", 2'000)))); // byte 4,096 lies within a character
    EXPECT_TRUE(looks_binary(bytes_of(repeated("\x9c\xff\xb1", 2'000))));
}
