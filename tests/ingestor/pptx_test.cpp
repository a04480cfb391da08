#include "ingestor/extractors/office/pptx.h"
#include "support/sections.h"
#include "support/zip_files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using extractors::extract_pptx_slides;

namespace {

std::string run(std::string const& text)
{
    return "<a:p><a:r><a:t>" + text + "</a:t></a:r></a:p>";
}
std::string shape(std::string const& text, int x, int y, std::string const& placeholder = "")
{
    return "<p:sp>" + placeholder + "<a:off x=\"" + std::to_string(x) + "\" y=\"" + std::to_string(y) + "\"/>"
        + run(text) + "</p:sp>";
}
std::string relationship(std::string const& id, std::string const& type, std::string const& target)
{
    return "<Relationship Id=\"" + id + "\" Type=\"http://x/" + type + "\" Target=\"" + target + "\"/>";
}
std::string text_of_slide(std::string const& content)
{
    Sections const sections =
        extract_pptx_slides(test::make_zip({{"ppt/slides/slide1.xml", "<p:sld>" + content + "</p:sld>"}}))
            .value()
            .sections;
    return sections.size() == 1 ? sections.front().text : "nothing";
}

} // namespace

TEST(Pptx, a_slide_reads_as_people_see_it)
{
    EXPECT_EQ(
        text_of_slide(shape("right", 5, 10) + shape("left", 1, 10) + shape("Title", 0, 90, R"(<p:ph type="ctrTitle"/>)")
            + "<p:grpSp><p:grpSpPr><a:off x=\"0\" y=\"50\"/></p:grpSpPr>" + shape("in group", 0, 1) + "</p:grpSp>"
            + shape("middle", 0, 20)),
        "Title\nleft\nright\nmiddle\nin group");
    EXPECT_EQ(text_of_slide("<a:tbl><a:tr><a:tc>" + run("a") + "</a:tc><a:tc>" + run("b</a:t><a:br/><a:t>b") + run("c")
                  + "</a:tc></a:tr><a:tr><a:tc>" + run("c|d") + "</a:tc></a:tr></a:tbl>"),
        "| a | b b c |\n| --- | --- |\n| c\\|d |  |");
    EXPECT_EQ(text_of_slide(shape("above", 0, 10) + "<p:graphicFrame><a:off x=\"0\" y=\"30\"/><a:tbl><a:tr><a:tc>"
                  + run("table") + "</a:tc></a:tr></a:tbl></p:graphicFrame>" + shape("between", 0, 20)),
        "above\nbetween\n| table |\n| --- |");
    EXPECT_EQ(text_of_slide("<p:cxnSp>" + run("no shape") + "</p:cxnSp>"), "no shape");
}

TEST(Pptx, slides_come_in_the_order_of_showing_with_all_that_belongs_to_them)
{
    std::string const chart = "<c><a:t>Sales</a:t><c:v>2023</c:v><c:v> </c:v></c>";
    ExtractedDocument const slides = extract_pptx_slides(
        test::make_zip({
            {"ppt/presentation.xml",
                R"(<p><p:sldId id="256" r:id="r2"/><p:sldId id="257" r:id="r1"/><p:sldId id="258" r:id="r3"/><p:sldId r:id="r9"/></p>)"},
            {"ppt/_rels/presentation.xml.rels",
                "<R>" + relationship("r1", "slide", "slides/slide1.xml")
                    + relationship("r2", "slide", "/ppt/slides/slide2.xml")
                    + relationship("r3", "slide", "slides/slide3.xml") + "</R>"},
            {"ppt/slides/slide1.xml", "<s>" + shape("one", 0, 0) + "</s>"},
            {"ppt/slides/slide2.xml", "<s>" + shape("two", 0, 0) + "</s>"},
            {"ppt/slides/slide3.xml", "<s>" + shape("three", 0, 0) + "</s>"},
            {"ppt/slides/_rels/slide1.xml.rels",
                "<R>" + relationship("a", "chart", "../charts/chart1.xml")
                    + relationship("b", "diagramData", "../diagrams/data1.xml")
                    + relationship("c", "diagramDrawing", "../diagrams/drawing1.xml") + "</R>"},
            {"ppt/diagrams/data1.xml", "<d>" + run("plan") + "</d>"},
            {"ppt/diagrams/drawing1.xml", "<d>" + run("plan") + "</d>"},
            {"ppt/slides/_rels/slide2.xml.rels",
                "<R>" + relationship("a", "chart", "../charts/chart1.xml")
                    + relationship("b", "x", "../notesSlides/notesSlide3.xml") + "</R>"},
            {"ppt/notesSlides/notesSlide3.xml",
                "<n>" + run("Remember") + "<a:fld type='slidenum'><a:t>7</a:t></a:fld></n>"},
            {"ppt/notesSlides/notesSlide1.xml", "<n>" + run("by number") + "</n>"},
            {"ppt/charts/chart1.xml", chart},
            {"ppt/charts/chart2.xml", "<c><c:v>9</c:v></c>"},
        }))
                                         .value();
    EXPECT_EQ(slides,
        (Sections {
            {{}, "two\n\nChart Data:\nSales | 2023\n\nSpeaker Notes: Remember", {}, 1},
            {{}, "one\n\nDiagram:\nplan\n\nSpeaker Notes: by number", {}, 2},
            {{}, "three", {}, 3}, // the notes with its number are those of another slide
            {"Charts", "9"},
        }));
}

TEST(Pptx, without_an_order_the_numbers_decide)
{
    ExtractedDocument const slides =
        extract_pptx_slides(test::make_zip({
                                {"ppt/slides/slide10.xml", "<s>" + shape("ten", 0, 0) + "</s>"},
                                {"ppt/slides/slide2.xml", "<s>" + shape("two", 0, 0) + "</s>"},
                                {"ppt/slides/slide3.xml", "broken<"},
                            }))
            .value();
    EXPECT_EQ(slides, (Sections {{{}, "two", {}, 1}, {{}, "ten", {}, 3}}));
}
