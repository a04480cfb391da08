#include "ingestor/extractors/office/opendocument.h"
#include "support/repeated.h"
#include "support/sections.h"
#include "support/zip_files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;

static ExtractedDocument extracted(std::string const& body, std::string const& properties = "")
{
    return extractors::extract_opendocument(test::make_zip({
                                                {"content.xml", "<office:body>" + body + "</office:body>"},
                                                {"meta.xml", "<office:meta>" + properties + "</office:meta>"},
                                            }))
        .value();
}

static std::string p(std::string const& text)
{
    return "<text:p>" + text + "</text:p>";
}

static std::string cell(std::string const& text, std::string const& attributes = "")
{
    return "<table:table-cell " + attributes + ">" + p(text) + "</table:table-cell>";
}

TEST(OpenDocument, what_stands_inside_a_paragraph_follows_it)
{
    std::string const note = "<text:note><text:note-citation>1</text:note-citation><text:note-body>" + p("A note.")
        + "</text:note-body></text:note>";
    std::string const comment = "<office:annotation><dc:creator>Ann</dc:creator><dc:date>2024</dc:date>"
        + p("Is it so?") + "</office:annotation>";
    std::string const deleted =
        "<text:tracked-changes><text:deletion>" + p("gone") + "</text:deletion></text:tracked-changes>";
    ExtractedDocument const document = extracted("<office:text>" + deleted + "<text:h>Plan</text:h>"
            + p("One" + note + " <text:span>two</text:span><text:s text:c='2'/>three" + comment + ".")
            + "<text:h text:outline-level='2'>Costs</text:h><table:table table:name='Table1'><table:table-row>"
            + cell("a|b") + cell("c") + "</table:table-row></table:table>" + p("# none") + "</office:text>",
        "<dc:title> The  Plan </dc:title><dc:creator>Ann Lee</dc:creator>");
    EXPECT_EQ(document,
        (Sections {
            {"Metadata", "Title: The Plan\nAuthor: Ann Lee"},
            {"Plan", "# Plan\nOne two  three.\nA note.\nIs it so?"},
            {"Costs", "## Costs\n| a\\|b | c |\n| --- | --- |\n# none", "Plan"},
        }));
    EXPECT_EQ(document.titles, (std::vector<std::string> {"The Plan", "Plan"}));
}

TEST(OpenDocument, sheets_keep_their_columns)
{
    std::string const rows = "<table:table-row>" + cell("Item") + "<table:covered-table-cell/>" + cell("Cost")
        + "<table:table-cell table:number-columns-repeated='16000'/></table:table-row><table:table-row>"
        + cell("x", "table:number-columns-repeated='2'") + cell("3") + "</table:table-row>";
    EXPECT_EQ(extracted("<office:spreadsheet><table:table table:name='A&amp;B'>" + rows
                  + "</table:table></office:spreadsheet>"),
        (Sections {{"Table: A&B", "| Item |  | Cost |\n| --- | --- | --- |\n| x | x | 3 |"}}));
}

TEST(OpenDocument, comments_follow_what_their_cell_says)
{
    std::string const comment = "<office:annotation><dc:date>2024</dc:date>" + p("Call her.") + "</office:annotation>";
    EXPECT_EQ(extracted("<office:spreadsheet><table:table table:name='A'><table:table-row><table:table-cell>" + comment
                  + p("Ann Lee") + "</table:table-cell>" + cell("3")
                  + "</table:table-row></table:table></office:spreadsheet>"),
        (Sections {{"Table: A", "| Ann Lee (Call her.) | 3 |\n| --- | --- |"}}));
}

TEST(OpenDocument, a_document_may_be_one_file_of_xml)
{
    ExtractedDocument const document = extractors::extract_flat_opendocument(
        "<office:document ><office:meta><dc:title>Plan</dc:title></office:meta><office:settings>7</office:settings>"
        "<office:master-styles>"
        + p("Page") + "</office:master-styles><office:body><office:text>" + p("One.")
        + "</office:text></office:body></office:document>");
    EXPECT_EQ(document, (Sections {{"Metadata", "Title: Plan"}, {"Section", "One."}}));
}

TEST(OpenDocument, headings_have_their_numbers)
{
    auto const heading = [](std::string const& level, std::string const& text) {
        return "<text:h text:outline-level='" + level + "'>" + text + "</text:h>" + p("text");
    };
    ExtractedDocument const document = extractors::extract_flat_opendocument(
        "<office:document ><office:styles><text:outline-style>"
        "<text:outline-level-style text:level='1' style:num-format='I' style:num-suffix='. '/>"
        "<text:outline-level-style text:level='2' style:num-format='1' text:display-levels='2'/>"
        "</text:outline-style></office:styles><office:body><office:text>"
        + heading("1", "Sea") + heading("1", "Boats") + heading("2", "Sails") + heading("2", "Oars")
        + "</office:text></office:body></office:document>");
    std::vector<std::string> headings;
    for (ExtractedSection const& section : document.sections)
        headings.push_back(section.heading.value_or(""));
    EXPECT_EQ(headings, (std::vector<std::string> {"I. Sea", "II. Boats", "II.1 Sails", "II.2 Oars"}));
}

TEST(OpenDocument, the_rows_of_a_sheet_that_is_cut_off_are_read)
{
    EXPECT_EQ(extractors::extract_flat_opendocument("<office:document ><office:spreadsheet><table:table table:name='A'>"
                                                    "<table:table-row>"
                  + cell("Ann") + "</table:table-row><table:table-row>" + cell("Bo")),
        (Sections {{"Table: A", "| Ann |\n| --- |"}}));
}

TEST(OpenDocument, slides_keep_their_numbers_and_notes)
{
    EXPECT_EQ(extracted("<draw:page draw:name='page1'/><draw:page draw:name='Intro'>" + p("Hello")
                  + "<presentation:notes>" + p("<text:page-number>2</text:page-number>") + p("Say hi")
                  + "</presentation:notes></draw:page><draw:page draw:name='page3'>" + p("End") + "</draw:page>"),
        (Sections {{"Intro", "Hello\n\nSpeaker Notes: Say hi", {}, 2}, {{}, "End", {}, 3}}));
}

TEST(OpenDocument, prefixes_may_be_others)
{
    EXPECT_EQ(extracted("<office:text xmlns:ns0=\"urn:oasis:names:tc:opendocument:xmlns:text:1.0\"><ns0:h "
                        "ns0:outline-level='1'>Plan</ns0:h><ns0:p>text</ns0:p></office:text>"),
        (Sections {{"Plan", "# Plan\ntext"}}));
}

TEST(OpenDocument, deep_nesting_and_many_repetitions_end)
{
    std::string const frames = test::repeated("<text:p>x<draw:text-box>", 50'000);
    EXPECT_LE(extracted("<office:text>" + frames).sections.size(), 200u);
    std::string const wide = test::repeated(cell(std::string(500, 'x'), "table:number-columns-repeated='256'"), 500);
    size_t size = 0;
    for (ExtractedSection const& section :
        extracted("<table:table><table:table-row>" + wide + "</table:table-row></table:table>").sections)
        size += section.text.size();
    EXPECT_LT(size, 20'000'000u);
    EXPECT_TRUE(extractors::extract_opendocument(test::make_zip({{"meta.xml", ""}}))
                    .error()
                    .message.starts_with("Missing 'content.xml'"));
}
