#include "ingestor/extractors/office/xlsx.h"
#include "ingestor/extractors/office/xlsx_numbers.h"
#include "support/sections.h"
#include "support/zip_files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors::xlsx;

namespace {

using Parts = std::vector<std::pair<std::string, std::string>>;
Sections extracted(std::string const& rows, Parts parts = {}, std::string const& after = "")
{
    parts.emplace_back(
        "xl/worksheets/sheet1.xml", "<worksheet><sheetData>" + rows + "</sheetData>" + after + "</worksheet>");
    return extract_xlsx(test::make_zip(parts)).value().sections;
}
std::string text_of_sheet(std::string const& rows, Parts const& parts = {}, std::string const& after = "")
{
    Sections const sections = extracted(rows, parts, after);
    return sections.empty() ? "nothing" : sections.front().text;
}

} // namespace

TEST(Xlsx, rows_become_lines_of_values)
{
    Parts const parts = {{"xl/sharedStrings.xml",
                             "<sst><si><r><t>Hel</t></r><r><t>lo</t></r><rPh><t>x</t></rPh></si><si><t/></si></sst>"},
        {"xl/styles.xml",
            R"(<s><numFmts><numFmt numFmtId="164" formatCode="dd/mm/yy&quot; h&quot;"/></numFmts><cellStyleXfs><xf/></cellStyleXfs>)"
            R"(<cellXfs><xf numFmtId="0"/><xf numFmtId="164"/></cellXfs></s>)"}};
    EXPECT_EQ(
        text_of_sheet(
            R"(<row><c r="A1" t="s"><v>0</v></c><c r="C1" t="s"><v>7</v></c><c r="D1" t="b"><v>1</v></c></row>)"
            R"(<row><c r="A2" s="1"><f>X()</f><v>45000.5</v></c><c s="0"><v>45000</v></c>)"
            R"(<c t="inlineStr"><is><t>a &lt; b</t><rPh><t>x</t></rPh></is></c></row><row><c r="A3"/><c r="B3"><v> </v></c></row>)",
            parts),
        "Hello |  |  | TRUE\n2023-03-15 | 45000 | a < b");
}

TEST(Xlsx, a_merged_header_stands_over_all_its_columns)
{
    std::string const rows = R"(<row><c r="A1"><v>Q1</v></c></row><row><c r="A2"><v>1</v></c></row>)";
    std::string const merged = R"(<mergeCells><mergeCell ref="A1:C1"/><mergeCell ref="A2:B2"/></mergeCells>)";
    EXPECT_EQ(text_of_sheet(rows, {}, merged), "Q1 | Q1 | Q1\n1");
}

TEST(Xlsx, long_sheets_repeat_the_header)
{
    std::string rows;
    for (int i = 1; i <= 36; ++i)
        rows += "<row><c><v>" + std::to_string(i) + "</v></c></row>";
    Sections const sections = extracted(rows,
        {{"xl/workbook.xml", R"(<w><sheets><sheet name="P&amp;L" sheetId="9" r:id="r1"/></sheets></w>)"},
            {"xl/_rels/workbook.xml.rels", R"(<R><Relationship Id="r1" Target="worksheets/sheet1.xml"/></R>)"},
            {"xl/comments1.xml", R"(<c><comment ref="B2"><text><t>Check</t></text></comment></c>)"}});
    ASSERT_EQ(sections.size(), 3u);
    EXPECT_EQ(sections[0].heading, "Sheet: P&L (Rows 1–35)");
    EXPECT_EQ(sections[1], (ExtractedSection {"Sheet: P&L (Rows 36–36)", "1\n36"}));
    EXPECT_EQ(sections[2], (ExtractedSection {"Comments", "B2: Check"}));
}

TEST(Xlsx, the_names_of_columns_are_repeated_below_a_title)
{
    std::string rows = "<row><c t='str'><v>Sales</v></c></row>";
    for (int i = 0; i < 36; ++i)
        rows += "<row><c><v>" + std::to_string(i) + "</v></c><c t='str'><v>b</v></c></row>";
    EXPECT_EQ(extracted(rows)[1].text, "Sales\n0 | b\n34 | b\n35 | b");
}

TEST(Xlsx, one_long_text_named_often_does_not_fill_the_memory)
{
    std::string rows;
    for (int i = 0; i < 5'000; ++i)
        rows += "<row r='" + std::to_string(i * i) + "'><c t='s'><v>0</v></c></row>";
    std::string noise(100'000, ' ');
    for (size_t i = 0; i < noise.size(); ++i)
        noise[i] = char('a' + (i * i / 7 + i / 13) % 26);
    size_t length = 0;
    for (ExtractedSection const& section : extracted(rows, {{"xl/sharedStrings.xml", "<si><t>" + noise + "</t></si>"}}))
        length += section.text.size();
    EXPECT_LT(length, 80'000'000u);
}

TEST(Xlsx, reads_references_and_date_formats)
{
    EXPECT_EQ(column_index("AA7"), 26u);
    EXPECT_EQ(column_index("XFD1"), 255u);
    EXPECT_EQ(column_index("7"), std::nullopt);
    EXPECT_EQ(parse_cell_ref("B3"), std::pair(size_t(2), size_t(1)));
    EXPECT_EQ(parse_cell_ref("B"), std::nullopt);
}

TEST(Xlsx, numbers_read_as_people_see_them)
{
    struct Case {
        std::string_view code;
        std::string_view value;
        std::string_view text;
    };
    Case const cases[] = {
        {"yyyy-mm-dd", "45000.75", "2023-03-15"},
        {"[$-409]d-mmm-yy;@", "45000", "2023-03-15"},
        {"MMMM", "45000", "2023-03-15"},
        {"d.m.yy hh:mm", "45000.75", "2023-03-15 18:00"},
        {"h:mm AM/PM", "0.25001", "06:00:01"},
        {"[Magenta]hh:mm", "1.5", "12:00"},
        {"[h]:mm", "1.5", "36:00"},
        {"0 \"days\"", "12", "12"},
        {"#,##0.00\\ [$€-407]_d", "12", "12"},
        {"0%", "0.07", "7%"},
        {"00000", "1067", "01067"},
        {"00000", "1067.5", "1067.5"},
        {"yyyy", "-1", "-1"},
        {"yyyy", "2958466", "2958466"},
        {"General", "4.4999999999999998E-2", "0.045"},
        {"General", "0.30000000000000004", "0.3"},
        {"General", "12345678901234567", "12345678901234567"},
        {"General", "n/a", "n/a"},
    };
    for (Case const& c : cases)
        EXPECT_EQ(number_text(c.value, read_format_code(c.code), false), c.text) << c.code;
    EXPECT_EQ(number_text("0", built_in_format(14), true), "1904-01-01");
    EXPECT_EQ(number_text("0.5", built_in_format(20), false), "12:00");
}

TEST(Xlsx, reads_what_other_programs_write)
{
    std::string const text = text_of_sheet(R"(<x:row><x:c t="s"><x:v>0</x:v></x:c><x:c r="IV1"><x:v>1</x:v></x:c>)"
                                           R"(<x:c r="XFD1"><x:v>2</x:v></x:c></x:row>)",
        {{"xl/sharedStrings.xml", "<x:sst><x:si><x:t>a_x0009_b_x1</x:t></x:si></x:sst>"}});
    EXPECT_TRUE(text.starts_with("a\tb_x1 |")) << text;
    EXPECT_TRUE(text.ends_with(" | 1 | 2")) << text;
}

TEST(Xlsx, refuses_what_is_no_archive)
{
    EXPECT_TRUE(extract_xlsx(bytes_of("a,b")).error().message.starts_with("Invalid .xlsx ZIP archive: "));
}
