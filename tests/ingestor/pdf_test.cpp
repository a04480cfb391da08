#include "ingestor/extractors/office/pdf.h"

#include "places.h"
#include "platform/files.h"
#include "support/pdf_file.h"
#include "support/sections.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using test::pdf_lines;
using test::PdfFile;

static Sections extracted(PdfFile const& file)
{
    std::string const bytes = file.bytes();
    return extract_pdf(bytes_of(bytes)).value().sections;
}

TEST(Pdf, pages_become_sections_and_what_the_document_says_of_itself_follows)
{
    PdfFile file;
    file.add_page(pdf_lines({"The harbour was quiet in the early morn-", "ing and the boats lay in a row."}));
    int const comment = file.add_object("<< /Type /Annot /Contents (Check the date) >>");
    file.add_page(pdf_lines({"A second page with 1,234,567 fish at 12:30."}), fmt::format("/Annots [{} 0 R]", comment));
    file.add_object("<< /Title (Morning) /Next 8 0 R >>");
    int const item = file.add_object("<< /Title (The fish) >>");
    ASSERT_EQ(item, 9);
    file.add_to_catalog("/Outlines << /First 8 0 R >> /AcroForm << /Fields [10 0 R] >>");
    file.add_object("<< /T (Name) /V (Ada Lovelace) >>");
    EXPECT_EQ(extracted(file),
        (Sections {{{}, "The harbour was quiet in the early morning and the boats lay in a row.", {}, 1},
            {{}, "A second page with 1,234,567 fish at 12:30.", {}, 2}, {"Document Outline", "- Morning"},
            {"Form Fields", "Name: Ada Lovelace"}, {"Annotations", "Page 2: Check the date"}}));
}

TEST(Pdf, headers_and_footers_stand_once)
{
    PdfFile file;
    for (int page = 1; page <= 10; ++page)
        file.add_page(
            fmt::format("BT /F1 10 Tf 72 740 Td (Lease no. 4711) Tj 0 -340 Td (This page is about boat {}.) Tj "
                        "0 -370 Td (Page {} of 10) Tj ET",
                page * 7, page));
    Sections const sections = extracted(file);
    EXPECT_EQ(sections[0].text, "Lease no. 4711 This page is about boat 7. Page 1 of 10");
    EXPECT_EQ(sections[3], (ExtractedSection {{}, "This page is about boat 28.", {}, 4}));
}

TEST(Pdf, a_table_that_goes_on_over_many_pages_keeps_its_first_and_last_rows)
{
    PdfFile file;
    int boat = 100;
    for (int page = 0; page < 6; ++page) {
        std::string content = "BT /F1 10 Tf 14 TL 72 760 Td ";
        if (page == 0)
            content += "(Name) Tj 150 0 Td (Q1) Tj -150 0 Td T* ";
        for (int row = 0; row < 50; ++row, ++boat)
            content += fmt::format("(Boat {}) Tj 150 0 Td ({}.50) Tj -150 0 Td T* ", boat, boat % 7);
        file.add_page(content + "ET");
    }
    std::string text;
    for (ExtractedSection const& section : extracted(file)) {
        EXPECT_TRUE(section.text.starts_with("| Name | Q1 |\n| --- | --- |\n| Boat ")) << section.text;
        text += section.text + "\n";
    }
    for (int i = 100; i < boat; ++i)
        EXPECT_NE(text.find(fmt::format("Boat {} | {}.50", i, i % 7)), text.npos) << i;
}

TEST(Pdf, a_title_keeps_its_names)
{
    PdfFile file;
    file.add_page(pdf_lines({"Offer of Muster GmbH", "", "We build boats that are made to last for generations."}));
    std::string const bytes = file.bytes();
    EXPECT_EQ(extract_pdf(bytes_of(bytes)).value().titles.front(), "Offer of Muster GmbH");
}

TEST(Pdf, a_long_page_is_cut_before_its_headings)
{
    std::string content = "BT /F1 10 Tf 72 740 Td ";
    for (int boat = 11; boat < 20; ++boat)
        content +=
            fmt::format("(Boat {0}) Tj 0 -20 Td (It left in the morning, when nobody was awake,) Tj 0 -11 Td "
                        "(and met some others of its size on the sea. It) Tj 0 -11 Td (came back in the evening, "
                        "full of fish and of) Tj 0 -11 Td ({0} happy people.) Tj 0 -20 Td ",
                boat);
    PdfFile file;
    file.add_page(content + "ET");
    Sections const sections = extracted(file);
    ASSERT_EQ(sections.size(), 2u) << sections[0].text;
    for (ExtractedSection const& section : sections)
        EXPECT_TRUE(section.text.starts_with("Boat ") && section.text.ends_with("people.")) << section.text;
}

TEST(Pdf, encrypted_files_open_unless_they_need_a_password)
{
    std::filesystem::path const folder = std::filesystem::path(VEMBRA_SOURCE_DIR) / "tests/formats/files";
    for (char const* name : {"open_rc4_40.pdf", "open_aes_128.pdf", "open_aes_256.pdf"}) {
        Bytes const file = platform::read_file(folder / name).value().value();
        EXPECT_EQ(extract_pdf(file).value(),
            (Sections {{{}, "The harbour is open.", {}, 1}, {"Annotations", "Page 1: until nine"}}))
            << name;
    }
    for (char const* name : {"locked_rc4_128.pdf", "locked_aes_256.pdf"}) {
        Bytes const file = platform::read_file(folder / name).value().value();
        EXPECT_EQ(extract_pdf(file).error().message, "PDF is password-protected and requires a user password") << name;
    }
}

TEST(Pdf, files_that_cannot_be_read_say_why)
{
    auto error = [](std::string_view file) {
        Extraction const result = extract_pdf(bytes_of(file));
        return result ? Error("none") : result.error();
    };
    EXPECT_TRUE(error("/Encrypt /Filter /Standard ").message.starts_with("Failed to parse PDF binary document: "));
    struct Case {
        char const* rest;
        bool is_encrypted;
    };
    for (auto const [rest, is_encrypted] :
        {Case {"/V 4\n", true}, {"/V4\n", false}, {"/V 40\n", false}, {"/O /U ", true}}) {
        Error const found = error(std::string("%PDF-1.7 /Encrypt ") + rest);
        EXPECT_EQ(found.code == ErrorCode::Locked, is_encrypted) << rest << found.message;
    }
}
