#include "rules/text_repair.h"

#include <gtest/gtest.h>

using namespace vembra::rules;

TEST(TextRepair, puts_in_lost_blanks_and_leaves_whole_what_is_whole)
{
    struct Case {
        char const* damaged;
        char const* repaired;
    };
    for (auto const [damaged, repaired] : std::initializer_list<Case> {
             {"exam-\nple text num-\nber two", "example text number two"},
             {"Covid-\n19", "Covid- 19"},
             {"results.The end, e.g. the", "results. The end, e.g. the"},
             {"value,next std::vec", "value, next std::vec"},
             {"1,234,567 at 12:30 on May 5,2024", "1,234,567 at 12:30 on May 5, 2024"},
             {"John.Smith@Example.org www.Example.Org/aB https://x.Org/aB",
                 "John.Smith@Example.org www.Example.Org/aB https://x.Org/aB"},
             {"iPhone iMac iOS HTMLParser APIs OAuth2", "i Phone iMac iOS HTML Parser APIs OAuth2"},
             {"2021Annual 10GB", "2021 Annual 10GB"},
             {"Dataand Fromthe Thousand Breathe Operand Bertrand Smythe",
                 "Data and From the Thousand Breathe Operand Bertrand Smythe"},
             {"The e ort was signi cant, two errors in the code editor",
                 "The effort was signi cant, two errors in the code editor"},
             {"Java Script and Type Script for One Driver in Palo Alto",
                 "JavaScript and TypeScript for One Driver in Palo Alto"},
             {"a\xc2\xad\xe2\x80\x93z \xe2\x80\x9cq\xe2\x80\x9d", "a-z \"q\""},
         })
        EXPECT_EQ(repair_extracted_text(damaged), repaired);
}

TEST(TextRepair, paragraphs_become_lines_and_tables_stay)
{
    std::string const text = "One para-\ngraph of\nthree lines.\n\n| a | b |\n| --- | --- |\n\n getElementById";
    EXPECT_EQ(reflow_paragraphs(text, Blanks::Known),
        "One paragraph of three lines.\n\n| a | b |\n| --- | --- |\n\ngetElementById");
    EXPECT_EQ(reflow_paragraphs("1 Scope . . . . . . . 3 and so on... to .....4", Blanks::Known),
        "1 Scope ... 3 and so on... to ...4");
    EXPECT_EQ(reflow_paragraphs("getElementById", Blanks::Guessed), "get Element By Id");
}

TEST(TextRepair, tells_text_that_has_lost_its_blanks)
{
    EXPECT_TRUE(is_run_together_text(std::string(60, 'a')));
    EXPECT_TRUE(is_run_together_text("Thefirstsentencehasnoblanksatall,andneither.Doesthesecondone:itneverhadany."));
    EXPECT_FALSE(
        is_run_together_text("see the word Donaudampfschifffahrtsgesellschaften in a text that has its blanks"));
    EXPECT_FALSE(is_run_together_text("/usr/share/documentation/of/the/program/in/use/for/more/about/it/all"));
    EXPECT_FALSE(is_run_together_text("我国即将实行的双一流大学建设计划是事关未来教育发展的重要改革一流建设之"));
    EXPECT_EQ(respace_run_together_text("totalRevenue2024 Note:see ISO-9001 at 12:30 me@x.org"),
        "total Revenue 2024 Note: see ISO-9001 at 12:30 me@x.org");
}
