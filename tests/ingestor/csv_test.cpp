#include "ingestor/extractors/data/csv.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors::csv;

namespace {
std::string table(std::string_view text)
{
    Sections const sections = extract_delimited_text(bytes_of(text));
    return sections.size() == 1 ? sections.front().text : std::to_string(sections.size()) + " sections";
}
} // namespace

TEST(Csv, finds_the_delimiter_outside_quotes)
{
    EXPECT_EQ(detect_delimiter("a;b;\"x,y,z,,,\"\n\n1;2;3,4"), ';');
    EXPECT_EQ(detect_delimiter("a,b;c"), ',');
    EXPECT_EQ(detect_delimiter("a\tb\nc\td"), '\t');
    EXPECT_EQ(detect_delimiter("alone"), ',');
}

TEST(Csv, rewrites_rows_as_clean_lines)
{
    EXPECT_EQ(table("\xef\xbb\xbf"
                    "Name, =Note \r\n\"Lee, \"\"Al\"\"\",\"two\r\nlines\"\r\n,\r\nb\"c,red;green; ;blue\n"),
        "Name,=Note\n\"Lee, \"\"Al\"\"\",two lines\n\"b\"\"c\",red; green; blue");
    EXPECT_EQ(table("a;b\n1;\"x;y\"\n"), "a;b\n1;\"x;y\"");
    EXPECT_EQ(table("a,\"open\nto the end"), "a,open to the end");
    EXPECT_EQ(table("a, \"b, c\" , d"), "a,\"b, c\",d");
    EXPECT_EQ(table(" \n,,\n"), "0 sections");
}

TEST(Csv, marks_formulas_but_no_amounts)
{
    for (auto const* cell : {"=SUM(A1:A3)", "-cmd", "@SUM(A1)", "+ (1)"})
        EXPECT_EQ(mark_formula_cell(cell), std::string("'[formula] ") + cell);
    for (auto const* cell : {"-12.5%", "+$1,000.00", "- 5", "-1e5", "-5 apples", "-€3", "-", "a=b"})
        EXPECT_EQ(mark_formula_cell(cell), cell);
}

TEST(Csv, every_section_begins_with_the_header)
{
    std::string text = "id,value\n";
    for (int i = 2; i <= 30; ++i)
        text += std::to_string(i) + "," + std::string(95, 'x') + "\n";
    Sections const sections = extract_delimited_text(bytes_of(text));
    ASSERT_EQ(sections.size(), 3u);
    EXPECT_EQ(sections[0].heading, "Rows 1–11");
    EXPECT_EQ(sections[1].heading, "Rows 12–21");
    EXPECT_TRUE(sections[1].text.starts_with("id,value\n12,"));
    EXPECT_EQ(sections[2].heading, "Rows 22–30");
}

TEST(Csv, a_header_of_megabytes_is_not_repeated_without_end)
{
    std::string text(1'000'000, 'h');
    for (int i = 0; i < 1'000; ++i)
        text += "\n" + std::string(900, 'x');
    size_t length = 0;
    for (ExtractedSection const& section : extract_delimited_text(bytes_of(text)))
        length += section.text.size();
    EXPECT_LT(length, 80'000'000u);
    // Fields beyond any spreadsheet's last column stay together.
    EXPECT_TRUE(table(std::string(100'000, ',') + "end").ends_with(",,end\""));
}
