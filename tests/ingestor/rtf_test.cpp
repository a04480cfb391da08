#include "ingestor/extractors/office/rtf.h"
#include "support/repeated.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;

static std::string text_of(std::string const& content)
{
    std::string text;
    for (ExtractedSection const& section :
        extractors::rtf::extract_rtf(bytes_of("{\\rtf1\\ansi " + content + "}")).sections)
        text += section.text;
    return text;
}

TEST(Rtf, reads_what_people_see)
{
    struct Case {
        char const* content;
        char const* text;
    };
    constexpr Case CASES[] = {
        {"{\\fonttbl{\\f0 Arial;}}{\\*\\generator x;}{\\pict 89ab}", ""},
        {"one\\par two\\line three\\~four\\_five\\-six", "one\ntwo\nthree four-fivesix"},
        {"w{\\b or}d, one\\b two\\b0 three, don\\rquote t", "word, one two three, don’t"},
        {"{\\field{\\*\\fldinst HYPERLINK \"x\"}{\\fldrslt link}} {\\field{\\*\\fldinst x}{\\*\\fldrslt other}}",
            "link other"},
        {"The harbour{\\super 1}{\\footnote Its name.\\par Old.} was quiet.\\par End",
            "The harbour1 was quiet.\nIts name.\nOld.\nEnd"},
        {"{\\shp{\\*\\shpinst{\\sp{\\sn x}}{\\shptxt In a box}}}Around", "Around\nIn a box"},
        {"a\\bin4 {}\\\\b}} c", "ab c"}, // four bytes that are no text
        {"}}} still", "still"},
        // Characters: by code page, by font, by number with and without a stand-in, beyond U+FFFF.
        {"caf\\'e9 {\\u945?}{\\uc0\\u946?} \\u-3913?", "café αβ? \uf0b7"},
        {"\\ansicpg1251\\'cc\\'e8\\'f0", "Мир"},
        {"{\\fonttbl{\\f0\\fcharset0 A;}{\\f1\\fcharset161 B;}}\\f1\\'ca\\'e1\\f0\\'e9", "Καé"},
        {"\\ansicpg932\\'93\\'fa\\'96\\'7b\\'83A", "日本ア"},
        {"\\u-10179?\\u-8704? {\\u-10179?}", "\U0001f600 \ufffd"},
        {"\\u945\\'3ń\\ń\\bin1ńb", "α3ńb"},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(text_of(c.content), c.text) << c.content;
    EXPECT_EQ(extractors::rtf::extract_rtf(
                  bytes_of("{\\rtf1{\\info{\\upr{\\title ??}{\\*\\ud{\\title \\u1057?\\u1072?}}}{\\author A}}x}"))
                  .titles,
        (std::vector<std::string> {"Са"}));
    EXPECT_EQ(extractors::rtf::extract_rtf(bytes_of("{\\rtf1{\\info{\\title My  plan}{\\author A}}x}")).titles,
        std::vector<std::string> {"My plan"});
}

TEST(Rtf, tables_keep_their_rows_wherever_these_are_described)
{
    std::string const table = "| a\\|b | c |\n| --- | --- |\n| d | e |";
    EXPECT_EQ(text_of("x\\par\\trowd\\cellx1 a|b\\cell c\\cell\\row\\trowd d\\cell e\\cell\\row\\pard y"),
        "x\n" + table + "\ny");
    EXPECT_EQ(text_of("\\trowd\\intbl a|b\\cell c\\cell\\trowd\\cellx1\\row\\pard\\intbl d\\cell e\\cell\\trowd\\row"),
        table);
}

TEST(Rtf, millions_of_open_groups_end)
{
    EXPECT_EQ(text_of(test::repeated("{", 1'000'000) + "deep" + test::repeated("}", 1'000'000) + " end"), "deep end");
}
