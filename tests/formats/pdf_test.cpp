#include "formats/pdf/layout.h"

#include "base/text.h"
#include "formats/pdf/filters.h"
#include "support/pdf_file.h"
#include "support/repeated.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::formats::pdf;
using test::PdfFile;
using test::repeated;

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
             {"[(Usun) -200 (\\313) 533 (c)] TJ", "Usunç"}, // so far to the side that it leaves a gap
             {"[(T) 167 (E) 125 (X)] TJ", "TEX"},
             {"[(C) -400 (O) -400 (N) -400 (T) -400 (E) -400 (N) -400 (T)] TJ", "CONTENT"}, // wide letters
             {"(word) Tj /F1 7 Tf 4 Ts (12) Tj /F1 10 Tf 0 Ts ( goes on) Tj", "word 12 goes on"},
             {"(x) Tj /F1 7 Tf 4 Ts (2) Tj", "x2"},
             {"(10) Tj /F1 7 Tf 4 Ts (6) Tj /F1 10 Tf 0 Ts ( m) Tj", "10^6 m"},
             {"/None 10 Tf (No font) Tj", "No font"},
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

struct PlacedText {
    int x, y;
    char const* text;
};

static std::string page_with(std::initializer_list<PlacedText> texts)
{
    PdfFile file;
    std::string content;
    for (auto const& [x, y, text] : texts)
        content += fmt::format("BT /F1 10 Tf {} {} Td ({}) Tj ET ", x, y, text);
    file.add_page(content);
    return first_page(file);
}

// Amounts stand at the right of their columns, and what was paid for takes several lines.
TEST(PdfText, an_account_keeps_each_amount_in_its_row_and_column)
{
    EXPECT_EQ(page_with({{72, 700, "Day"}, {180, 700, "Purpose"}, {330, 700, "Debit"}, {430, 700, "Credit"},
                  {72, 680, "02.01."}, {150, 680, "Card payment at the"}, {150, 668, "Harbour Shop"},
                  {336, 680, "3.50"}, {72, 650, "03.01."}, {150, 650, "Transfer from a very old"}, {150, 638, "friend"},
                  {425, 650, "1214.00"}, {72, 620, "04.01."}, {150, 620, "Rent"}, {325, 620, "800.00"}}),
        "| Day | Purpose | Debit | Credit |\n| --- | --- | --- | --- |\n"
        "| 02.01. | Card payment at the Harbour Shop | 3.50 |  |\n"
        "| 03.01. | Transfer from a very old friend |  | 1214.00 |\n"
        "| 04.01. | Rent | 800.00 |  |");
}

TEST(PdfText, rows_of_a_table_take_one_line_or_many_and_may_begin_in_its_second_column)
{
    EXPECT_EQ(page_with({{72, 700, "Pos"}, {101, 700, "Thing"}, {230, 700, "Price"}, {72, 680, "1"},
                  {101, 680, "A boat with a very re-"}, {230, 680, "99.50"}, {101, 668, "markable mast, sails and"},
                  {101, 656, "oars"}, {72, 640, "2"}, {101, 640, "Lamps"}, {230, 640, "4.50"}, {101, 628, "Ropes"},
                  {230, 628, "5.50"}}),
        "| Pos | Thing | Price |\n| --- | --- | --- |\n"
        "| 1 | A boat with a very remarkable mast, sails and oars | 99.50 |\n"
        "| 2 | Lamps | 4.50 |\n|  | Ropes | 5.50 |");
}

TEST(PdfText, numbers_below_a_wide_title_keep_their_order)
{
    EXPECT_EQ(page_with({{40, 700, "2026"}, {120, 700, "What was earned with boats and ropes"}, {40, 686, "March"},
                  {160, 686, "7.50"}, {266, 686, "9.50"}, {40, 672, "April"}, {160, 672, "8.50"}, {266, 672, "6.50"}}),
        "| 2026 | What was earned with boats and ropes |  |\n| --- | --- | --- |\n"
        "| March | 7.50 | 9.50 |\n| April | 8.50 | 6.50 |");
}

TEST(PdfText, a_wide_table_is_not_cut_into_columns)
{
    EXPECT_EQ(page_with({{40, 700, "9"}, {70, 700, "History of the harbour"}, {330, 700, "Sports on the beach"},
                  {460, 700, "Art"}, {40, 686, "10"}, {70, 686, "Physics of the boat"},
                  {330, 686, "Reading of the maps"}, {460, 686, "Law"}, {40, 672, "11"}, {70, 672, "Ropes and knots"},
                  {330, 672, "Navigation by the stars"}, {460, 672, "Tea"}, {40, 658, "12"},
                  {70, 658, "Sailing on the open sea"}, {330, 658, "Repair of sails"}, {460, 658, "End"}}),
        "| 9 | History of the harbour | Sports on the beach | Art |\n| --- | --- | --- | --- |\n"
        "| 10 | Physics of the boat | Reading of the maps | Law |\n"
        "| 11 | Ropes and knots | Navigation by the stars | Tea |\n"
        "| 12 | Sailing on the open sea | Repair of sails | End |");
}

TEST(PdfText, text_beside_the_rows_of_a_table_is_read_after_them)
{
    EXPECT_EQ(
        page_with({{40, 700, "The boats of the year"}, {220, 700, "1"}, {330, 700, "The harbour was quiet in the"},
            {40, 686, "Repairs in the winter"}, {220, 686, "4"}, {330, 686, "morning, and nobody saw how"},
            {40, 672, "Ropes and their knots"}, {220, 672, "7"}, {330, 672, "the two boats came back from"},
            {40, 658, "Lanterns for the mast"}, {220, 658, "9"}, {330, 658, "the island with the lanterns"}}),
        "| The boats of the year | 1 |\n| --- | --- |\n| Repairs in the winter | 4 |\n| Ropes and their knots | 7 |\n"
        "| Lanterns for the mast | 9 |\n\nThe harbour was quiet in the\nmorning, and nobody saw how\n"
        "the two boats came back from\nthe island with the lanterns");
}

TEST(PdfText, long_cells_beside_short_ones_are_a_table_too)
{
    PdfFile file;
    file.add_page(column(72, 3, "no.") + column(200, 3, "a rather long description of boat"));
    EXPECT_EQ(first_page(file),
        "| no. 1 | a rather long description of boat 1 |\n| --- | --- |\n| no. 2 | a rather long description of boat 2 "
        "|\n| no. 3 | a rather long description of boat 3 |");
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
    int const cmap = file.add_stream("2 beginbfrange <01> <03> [<0645> <0644> <0643>] <20> <7e> <0020> endbfrange");
    std::string const font =
        fmt::format("/Resources << /Font << /F1 << /Subtype /Type1 /ToUnicode {} 0 R >> >> >>", cmap);
    file.add_page("BT /F1 10 Tf 72 700 Td (\x01\x02\x03 12) Tj ET", font);
    EXPECT_EQ(first_page(file), "12 كلم");
    // Programs name brackets by what they look like or by what they mean.
    for (char const* brackets : {"(\\(\x01\x02\x03\\)) Tj", "(\\)\x01\x02\x03\\() Tj"}) {
        PdfFile other;
        other.add_stream("2 beginbfrange <01> <03> [<0645> <0644> <0643>] <20> <7e> <0020> endbfrange");
        other.add_page(fmt::format("BT /F1 10 Tf 72 700 Td {} ET", brackets), font);
        EXPECT_EQ(first_page(other), "(كلم)") << brackets;
    }
}

// The texts of all pages, each followed by a line's end.
static std::string text_in(std::string_view bytes)
{
    Result<Document> document = Document::open(bytes_of(bytes));
    if (!document)
        return {};
    std::string found;
    TextRunReader reader(*document);
    for (Page const& page : document->pages())
        found += layout_text(reader.read_page(page), page.width) + "\n";
    return found;
}

TEST(PdfDocument, objects_are_found_in_damaged_files)
{
    PdfFile file;
    for (int page = 0; page < 3; ++page)
        file.add_page("BT /F1 10 Tf 72 700 Td (one two three) Tj ET");
    std::string const whole = file.bytes();
    std::string const three_pages = repeated("one two three\n", 3);
    EXPECT_EQ(text_in(whole), three_pages);
    EXPECT_EQ(text_in("junk\n" + whole), three_pages);
    EXPECT_EQ(text_in(text::replace_all(whole, "startxref", "startxref 1")), three_pages);
    EXPECT_EQ(text_in(text::replace_all(whole, "%PDF-1.7", "%PDF-1.7 moved")), three_pages); // every offset is wrong
    EXPECT_EQ(text_in(whole.substr(0, whole.find("xref"))), three_pages);
    EXPECT_EQ(text_in(whole.substr(whole.find("3 0 obj"))), three_pages); // neither catalog nor page tree
    EXPECT_EQ(text_in(text::replace_all(whole, "/Length 43", "/Length 9999")), three_pages);
}

// Each of these takes minutes, gigabytes or the whole stack of a reader that trusts it.
TEST(PdfDocument, small_hostile_files_take_little)
{
    std::string const text = "BT /F1 10 Tf 72 700 Td (one two three) Tj ET ";
    PdfFile nested;
    nested.add_page(text, "/X " + repeated("[", 1'000'000) + " /Y " + repeated("<</A", 100'000));
    EXPECT_EQ(text_in(nested.bytes()), "one two three\n");

    PdfFile deep;
    for (int i = 0; i < 100'000; ++i)
        deep.add_object(fmt::format("<< /Type /Pages /Length {0} 0 R /Kids [{0} 0 R 2 0 R] >>", i + 4));
    int const last = deep.add_page(text);
    std::string const bytes = text::replace_all(deep.bytes(), fmt::format("/Kids [{} 0 R ]", last), "/Kids [3 0 R]");
    EXPECT_EQ(text_in(bytes), "one two three\n"); // the tree leads nowhere, but the page is there

    PdfFile laughs;
    for (int i = 3; i < 10; ++i)
        laughs.add_stream(
            repeated("/N Do ", 200), fmt::format("/Subtype /Form /Resources << /XObject << /N {} 0 R >> >>", i + 1));
    laughs.add_stream(text, "/Subtype /Form /Resources << /Font << /F1 << /Subtype /Type1 >> >> >>");
    laughs.add_page("/N Do", "/Resources << /XObject << /N 3 0 R >> >>");
    EXPECT_TRUE(text_in(laughs.bytes()).starts_with("one two three"));

    PdfFile codes;
    int const cmap = codes.add_stream("1 beginbfrange " + repeated("<0000> <FFFF> <0041> ", 20'000) + " endbfrange");
    codes.add_page(text, fmt::format("/Resources << /Font << /F1 << /Subtype /Type0 /ToUnicode {} 0 R >> >> >>", cmap));
    EXPECT_EQ(text_in(codes.bytes()), "澯敡璸潡璩犦\n"); // each pair of bytes, 0x41 further

    PdfFile endless;
    endless.add_page("BT /F1 10 Tf 72 700 Td (" + std::string(5'000'000, 'x') + ") Tj ET");
    EXPECT_LT(first_page(endless).size(), 4'500'000u);
}

TEST(PdfFilters, unpack_what_others_pack)
{
    struct Case {
        char const* filter;
        char const* packed;
        char const* bytes;
    };
    for (auto const [filter, packed, bytes] : std::initializer_list<Case> {
             {"ASCIIHexDecode", "6f 6E\n65>66", "one"},
             {"AHx", "6f6E6", "on`"}, // the last digit stands for two
             {"ASCII85Decode", "Df0,/FE_X~>zz", "one two"},
             {"RunLengthDecode", "\2one\xfe!\x80zz", "one!!!"},
             {"LZWDecode", "\x80\x0b\x60\x50\x22\x0c\x0c\x85\x01", "-----A---B"},
         })
        EXPECT_EQ(decode_filters(bytes_of(packed), {{.name = filter}}, 100).value(), bytes) << filter;
}
