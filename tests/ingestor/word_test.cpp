#include "ingestor/extractors/office/word.h"

#include "base/text.h"
#include "support/sections.h"
#include "support/zip_files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using extractors::extract_zip_document;

namespace {

std::string p(std::string const& text, std::string const& properties = "")
{
    return "<w:p><w:pPr>" + properties + "</w:pPr><w:r><w:t>" + text + "</w:t></w:r></w:p>";
}
std::string heading(std::string const& text)
{
    return p(text, R"(<w:pStyle w:val="Heading1"/>)");
}
std::string row(std::string const& cells)
{
    return "<w:tr>" + cells + "</w:tr>";
}
std::string cell(std::string const& content)
{
    return "<w:tc>" + content + "</w:tc>";
}

Extraction extracted(std::string const& body, std::vector<std::pair<std::string, std::string>> parts = {})
{
    parts.insert(parts.begin(), {"word/document.xml", "<w:document><w:body>" + body + "</w:body></w:document>"});
    return extract_zip_document(test::make_zip(parts));
}

} // namespace

TEST(Word, sections_stand_under_the_last_heading)
{
    EXPECT_EQ(extracted(p("before") + heading("Intro") + p("A &amp; B") + p("<w:br/>")
                  + p("C", R"(<w:outlineLvl w:val="9"/>)") + p("End", R"(<w:outlineLvl w:val="0"/>)") + p("d"))
                  .value(),
        (Sections {{"Paragraphs 1–2", "before"}, {"Intro", "A & B\n\nC"}, {"End", "d"}}));
}

// The identifiers of styles are in the language of whoever wrote the document.
TEST(Word, clauses_have_their_numbers)
{
    auto const level = [](int number, std::string const& form, std::string const& more = "") {
        return "<w:lvl w:ilvl='" + std::to_string(number) + "'><w:start w:val='1'/><w:numFmt w:val='"
            + (number == 2 ? "lowerLetter" : "decimal") + "'/><w:lvlText w:val='" + form + "'/>" + more + "</w:lvl>";
    };
    auto const item = [](int list, int level) {
        return "<w:numPr><w:ilvl w:val='" + std::to_string(level) + "'/><w:numId w:val='" + std::to_string(list)
            + "'/></w:numPr>";
    };
    std::string const numbering = "<w:numbering><w:abstractNum w:abstractNumId='0'>"
        + level(0, "%1.", "<w:pStyle w:val='11'/>") + level(1, "%1.%2") + level(2, "(%3)")
        + "</w:abstractNum><w:abstractNum w:abstractNumId='1'>" + level(0, "%1)")
        + "</w:abstractNum><w:num w:numId='3'><w:abstractNumId w:val='0'/></w:num>"
          "<w:num w:numId='4'><w:abstractNumId w:val='1'/></w:num></w:numbering>";
    std::string const styles = "<w:styles><w:style w:styleId='11'><w:name w:val='heading 1'/><w:pPr><w:numPr>"
                               "<w:numId w:val='3'/></w:numPr></w:pPr></w:style></w:styles>";
    std::string const chapter = "<w:pStyle w:val='11'/>";
    EXPECT_EQ(
        extracted(p("Предмет", chapter) + p("Boats.", item(3, 1)) + p("Срок", chapter) + p("\tA year.", item(3, 1))
                + p("From May.", item(3, 1)) + p("or June", item(3, 2)) + p("plain", item(4, 0)),
            {{"word/styles.xml", styles}, {"word/numbering.xml", numbering}})
            .value(),
        (Sections {{"1. Предмет", "1.1 Boats."}, {"2. Срок", "2.1 A year.\n\n2.2 From May.\n\n(a) or June\n\nplain"}}));
}

TEST(Word, powers_are_no_digits)
{
    std::string const raised = "<w:r><w:rPr><w:vertAlign w:val='superscript'/></w:rPr><w:t>6</w:t></w:r>";
    EXPECT_EQ(extracted("<w:p><w:r><w:t>10</w:t></w:r>" + raised + "<w:r><w:t> m</w:t></w:r></w:p>").value(),
        (Sections {{"Paragraphs 1–1", "10^6 m"}}));
}

TEST(Word, headings_without_text_are_kept_as_text)
{
    EXPECT_EQ(extracted(heading("Report") + heading("Intro") + p("text") + heading("The End")).value(),
        (Sections {{"Report", "Report"}, {"Intro", "text"}, {"The End", "The End"}}));
}

TEST(Word, long_text_is_cut_at_paragraphs)
{
    std::string body;
    for (int i = 0; i < 12; ++i)
        body += p(std::string(150, 'x'));
    Sections const sections = extracted(body).value().sections;
    ASSERT_EQ(sections.size(), 2u);
    EXPECT_EQ(sections[0].heading, "Paragraphs 1–7");
    EXPECT_EQ(sections[1].heading, "Paragraphs 8–12");
}

TEST(Word, tables_become_pipe_tables)
{
    std::string const inner = "<w:tbl>" + row(cell(p("in"))) + "</w:tbl>";
    EXPECT_EQ(
        extracted("<w:tbl>" + row(cell(p("A")) + cell(p("B")))
            + row(cell(R"(<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>)" + p("a|b") + p("c")) + cell(inner)) + "</w:tbl>")
            .value(),
        (Sections {{"Paragraphs 1–1", "| A | B |  |\n| --- | --- | --- |\n| a\\|b c |  | \\| in \\|\n\\| --- \\| |"}}));
}

TEST(Word, deleted_text_is_listed_but_not_part_of_the_text)
{
    EXPECT_EQ(
        extracted(
            "<w:p><w:r><w:t>stay</w:t></w:r><w:del w:author=\"Ann\" w:date=\"2024\"><w:r><w:delText>gone</w:delText>"
            "</w:r></w:del><w:rPr><w:del/></w:rPr><w:ins><w:r><w:t>ed</w:t></w:r></w:ins></w:p>")
            .value(),
        (Sections {{"Paragraphs 1–1", "stayed"},
            {"Tracked Changes (Redlines)", "## Tracked Changes (Redlines)\n[-] (Ann, 2024): gone"}}));
}

TEST(Word, keeps_fields_hyphens_and_formulas)
{
    EXPECT_EQ(extracted("<w:p><w:fldSimple w:instr=\"AUTHOR\"><w:r><w:t>Ann</w:t></w:r></w:fldSimple><w:r><w:tab/>"
                        "<w:t>e</w:t><w:noBreakHyphen/><w:t>mail </w:t></w:r><m:t>a</m:t><m:t>b</m:t></w:p>")
                  .value(),
        (Sections {{"Paragraphs 1–1", "Ann\te-mail a b"}}));
}

TEST(Word, finds_the_text_under_another_name)
{
    EXPECT_EQ(extract_zip_document(test::make_zip({{"word/document2.xml", "<w:document>" + p("a") + "</w:document>"}}))
                  .value(),
        (Sections {{"Paragraphs 1–1", "a"}}));
}

TEST(Word, a_text_box_is_read_once)
{
    EXPECT_EQ(extracted("<w:p><w:r><mc:AlternateContent><mc:Choice><w:txbxContent>" + p("box")
                  + "</w:txbxContent></mc:Choice>"
                    "<mc:Fallback><w:txbxContent>"
                  + p("box")
                  + "</w:txbxContent></mc:Fallback></mc:AlternateContent>"
                    "<w:t>around</w:t></w:r></w:p>")
                  .value(),
        (Sections {{"Paragraphs 1–1", "box\n\naround"}}));
}

TEST(Word, text_boxes_and_tables_may_hold_each_other)
{
    auto const box = [](std::string const& content) {
        return "<w:p><w:txbxContent>" + content + "</w:txbxContent></w:p>";
    };
    auto const table = [](std::string const& content) { return "<w:tbl>" + row(cell(content)) + "</w:tbl>"; };
    EXPECT_EQ(extracted(box(p("a") + table(p("b"))) + table(p("c") + box(p("d")))).value(),
        (Sections {{"Paragraphs 1–1", "a\n| b |\n| --- |\n\nd\n\n| c |\n| --- |"}}));
}

TEST(Word, endlessly_nested_tables_end_quickly)
{
    std::string nested;
    for (int i = 0; i < 1'000; ++i)
        nested = "<w:tbl>" + row(cell(nested + (i == 0 ? p("x") : ""))) + "</w:tbl>";
    Sections const sections = extracted(nested + p("y")).value().sections;
    ASSERT_EQ(sections.size(), 1u);
    EXPECT_TRUE(text::contains(sections[0].text, "x"));
    EXPECT_TRUE(sections[0].text.ends_with("\n\ny"));
    EXPECT_LT(sections[0].text.size(), 10'000u);
}

TEST(Word, a_large_first_letter_belongs_to_its_word)
{
    EXPECT_EQ(extracted(p("O", R"(<w:framePr w:dropCap="drop" w:lines="3"/>)") + p("nce upon a time")).value(),
        (Sections {{"Paragraphs 1–2", "Once upon a time"}}));
}

TEST(Word, the_other_parts_follow)
{
    auto const note = [](std::string const& id, std::string const& text) {
        return "<w:footnote w:id=\"" + id + "\">" + p(text) + "</w:footnote>";
    };
    EXPECT_EQ(extracted(p("text"),
                  {{"word/header2.xml", "<w:hdr>" + p("Top") + "</w:hdr>"},
                      {"word/header1.xml", "<w:hdr>" + p("Top") + "</w:hdr>"},
                      {"word/footnotes.xml",
                          "<n>" + note("0", "x") + note("1", "y")
                              + note("2", "see</w:t><w:moveFrom><w:t>x</w:t></w:moveFrom><w:t>") + "</n>"},
                      {"word/endnotes.xml", "<n></o>"},
                      {"word/comments.xml", "<c><w:comment>" + p("Why?") + "</w:comment></c>"}})
                  .value(),
        (Sections {
            {"Paragraphs 1–1", "text"}, {"Header", "Top"}, {"Footnotes", "[2] see"}, {"Comments", "Reviewer: Why?"}}));
    // Word itself begins with -1, and its first note is 1.
    EXPECT_EQ(
        extracted("", {{"word/footnotes.xml", "<n>" + note("-1", "") + note("0", "") + note("1", "first") + "</n>"}})
            .value(),
        (Sections {{"Footnotes", "[1] first"}}));
}

TEST(Word, says_why_a_file_cannot_be_read)
{
    auto const message = [](Extraction const& extraction) { return extraction ? "" : extraction.error().message; };
    EXPECT_TRUE(message(extract_zip_document(bytes_of("no zip"))).starts_with("Invalid .docx ZIP archive: "));
    EXPECT_TRUE(message(extract_zip_document(test::make_zip({{"a", ""}})))
                    .starts_with("Failed to read word/document.xml: Missing 'word/document.xml' inside ZIP archive: "));
    EXPECT_TRUE(message(extracted("</w:p>")).starts_with("Error parsing document.xml: "));
}
