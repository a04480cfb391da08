#include "formats/pdf_layout.h"

#include "support/pdf_file.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::formats::pdf;
using test::PdfFile;

static std::string first_page(PdfFile const& file)
{
    std::string const bytes = file.bytes();
    Document document = Document::open(bytes_of(bytes)).value();
    return layout_text(TextRunReader(document).read_page(document.pages()[0]), document.pages()[0].width);
}

TEST(PdfText, the_places_of_glyphs_tell_words_and_lines)
{
    struct Case {
        char const* content;
        char const* text;
    };
    for (auto const [content, text] : std::initializer_list<Case> {
             {"(Hello) Tj 0 -14 Td (World) Tj", "Hello\nWorld"},
             {"[(Hel) -20 (lo) -300 (World)] TJ", "Hello World"},
             {"(caract) Tj [(`) 333 (ere)] TJ", "caractère"}, // the accent is drawn over the letter
             {"[(T) 167 (E) 125 (X)] TJ", "TEX"},
             {"[(C) -400 (O) -400 (N) -400 (T) -400 (E) -400 (N) -400 (T)] TJ", "CONTENT"}, // wide letters
             {"(word) Tj /F1 7 Tf 4 Ts (12) Tj /F1 10 Tf 0 Ts ( goes on) Tj", "word 12 goes on"},
             {"(x) Tj /F1 7 Tf 4 Ts (2) Tj", "x2"},
             {"(\\050a\\051 \\\nb) Tj", "(a) b"},
             {"/Span << /ActualText (fish) >> BDC (f!) Tj (sh) Tj EMC ( soup) Tj", "fish soup"},
             {"BI /W 1 /H 1 ID \x01 EI (no) EI (after) Tj", "after"},
         }) {
        PdfFile file;
        file.add_page(fmt::format("BT /F1 10 Tf 72 700 Td {} ET", content));
        EXPECT_EQ(first_page(file), text) << content;
    }
}

static std::string column(int x, int lines, std::string_view text)
{
    std::string content = fmt::format("BT /F1 10 Tf 12 TL {} 700 Td", x);
    for (int line = 1; line <= lines; ++line)
        content += fmt::format(" ({} {}) Tj T*", text, line);
    return content + " ET ";
}

TEST(PdfText, columns_are_read_one_after_the_other_below_a_line_across_both)
{
    PdfFile file;
    file.add_page(
        "BT /F1 10 Tf 72 712 Td (A title that reaches across both of the columns below it and then some more) Tj ET "
        + column(72, 5, "left column of running text in line")
        + column(260, 5, "right column of running text in line"));
    std::string const text = first_page(file);
    EXPECT_LT(text.find("left column of running text in line 5"), text.find("right column of running text in line 1"))
        << text;
    EXPECT_EQ(text.find("A title"), 0u);
}

TEST(PdfText, short_cells_side_by_side_are_a_table)
{
    PdfFile file;
    file.add_page(column(72, 2, "boat") + column(200, 2, "a|b"));
    EXPECT_EQ(first_page(file), "| boat 1 | a\\|b 1 |\n| --- | --- |\n| boat 2 | a\\|b 2 |");
}

TEST(PdfText, fonts_tell_what_their_codes_mean)
{
    PdfFile file;
    int const cmap = file.add_stream(
        "1 beginbfchar <01> <00660069> endbfchar 1 beginbfrange <0041> <0042> [<0391>\n<0392>] endbfrange "
        "1 beginbfrange <02> <04> <0061> endbfrange");
    std::string const names = "/Encoding << /Differences [128 /bullet /eacute /f_f_i /uni20AC /afii10017] >>";
    file.add_page("BT /F1 10 Tf 72 700 Td (\x01n \x02\x03\x04 \x80\x81\x82\x83\x84 ) Tj /F2 10 Tf <00410042> Tj ET",
        fmt::format("/Resources << /Font << /F1 << /Subtype /Type1 /BaseFont /Helvetica /ToUnicode {0} 0 R {1} >> "
                    "/F2 << /Subtype /Type0 /Encoding /Identity-H /ToUnicode {0} 0 R >> >> >>",
            cmap, names));
    EXPECT_EQ(first_page(file), "fin abc •éffi€А ΑΒ");
}

TEST(PdfText, a_form_has_fonts_of_its_own_and_is_never_drawn_inside_itself)
{
    PdfFile file;
    std::string const form =
        "/Subtype /Form /Matrix [1 0 0 1 100 0] /Resources << /XObject << /Me 3 0 R >> /Font << /F1 << /Subtype /Type1 "
        "/Encoding << /Differences [97 /b] >> >> >> >>";
    ASSERT_EQ(file.add_stream("BT /F1 10 Tf 0 700 Td (a) Tj ET /Me Do", form), 3);
    file.add_page("/Fm Do 1 0 0 1 0 -50 cm /Fm Do", "/Resources << /XObject << /Fm 3 0 R >> >>");
    EXPECT_EQ(first_page(file), "b\nb");
}

TEST(PdfText, arabic_is_read_from_the_right)
{
    PdfFile file;
    int const cmap = file.add_stream("1 beginbfrange <01> <03> [<0645> <0644> <0643>] endbfrange");
    file.add_page("BT /F1 10 Tf 72 700 Td (\x01\x02\x03 12) Tj ET",
        fmt::format("/Resources << /Font << /F1 << /Subtype /Type1 /ToUnicode {} 0 R >> >> >>", cmap));
    EXPECT_EQ(first_page(file), "12 كلم");
}
