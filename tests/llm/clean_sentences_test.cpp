#include "llm/documents/clean_sentences.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::llm;
using Texts = std::vector<std::string>;

TEST(CleanSentences, are_whole_and_worth_quoting)
{
    std::pair<char const*, Texts> const cases[] = {
        {"", {}},
        {"As shown in Fig. 3 the model converges quickly on all five benchmark tasks. It is.",
            {"As shown in Fig. 3 the model converges quickly on all five benchmark tasks."}},
        {"The method of J. Smith and A. Jones converges quickly on all five tasks.",
            {"The method of J. Smith and A. Jones converges quickly on all five tasks."}},
        {"The posts need concrete of the class C25/30. The man from the Casino. He is from Africa and pays for it.",
            {"The posts need concrete of the class C25/30.", "He is from Africa and pays for it."}},
        {"This is an exam-\nple text that runs over\nthree lines of the page.\nIntroduction\nThe cache holds the pages "
         "in memory",
            {"This is an example text that runs over three lines of the page.",
                "Introduction The cache holds the pages in memory."}},
        {"Received: 3 March 2021; accepted by the editor on the ninth of May.", {}},
    };
    for (auto const& [text, sentences] : cases)
        EXPECT_EQ(split_clean_sentences(text), sentences) << text;
}

TEST(CleanSentences, analysis_reads_readable_lines_up_to_its_budget)
{
    EXPECT_EQ(prepare_analysis_text("abcdefghi\x01\x02\x03\nabcdefgh\x01\x02\x03\x04\n\ufffd\ufffd\nXQZRT BCDFG PLMKN\n"
                                    "XQZRT BCDFG PLMKN WRTPS GHJKL ZXCVB",
                  1000),
        "abcdefghi\nXQZRT BCDFG PLMKN");
    EXPECT_EQ(prepare_analysis_text("one\ntwo\nthree", 8), "one\ntwo");
    EXPECT_EQ(meaningful_lines("\nhttps://x.org\n a \nb\nc", 2), (std::vector<std::string_view> {"a", "b"}));
}
