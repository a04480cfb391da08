#include "llm/answer/clean_sentences.h"
#include "llm/answer/document_authors.h"
#include "llm/answer/passage_layout.h"
#include "llm/answer/passage_text.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::llm;
using records::ChatCitation;
using Texts = std::vector<std::string>;

static ChatCitation passage(std::string title, std::string snippet, std::optional<std::string> label = {})
{
    ChatCitation citation;
    citation.title = std::move(title);
    citation.snippet = std::move(snippet);
    citation.locator_label = std::move(label);
    return citation;
}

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

TEST(PassageText, is_cut_where_a_reader_would_cut)
{
    std::string const twenty(20, 'x');
    struct {
        std::string text;
        size_t most;
        std::string cut;
    } const cases[] = {
        {" short one ", 420, "short one"},
        {"One two three. Four five", 18, "One two three."},
        {"One. Two three four five", 18, "One. Two three..."},
        {"One two. Four", 11, "One two."}, // byte 7 of 11 is at two thirds
        {"One tw. Fours", 11, "One tw...."}, // byte 6 isn't
        {"ab " + twenty, 9, "ab xxxxxx..."},
        {"éééééé", 3, "ééé..."},
    };
    for (auto const& [text, most, cut] : cases)
        EXPECT_EQ(truncate_at_sentence(text, most), cut);
}

TEST(PassageText, keeps_paragraphs_and_notes_apart)
{
    std::pair<char const*, Texts> const cases[] = {
        {"Gait analysis, first lecture of the winter\nThe gait cycle begins when one heel touches the ground and ends\n"
         "when the same heel touches it again.\nA weak muscle shows in the pelvis, which drops to the side of the\nleg "
         "that swings.",
            {"Gait analysis, first lecture of the winter",
                "The gait cycle begins when one heel touches the ground and ends when the same heel touches it again.",
                "A weak muscle shows in the pelvis, which drops to the side of the leg that swings."}},
        {"buy a scarf for mum\nrent a digger for the second week of february, there is one for 165 a day\nnew boots",
            {"buy a scarf for mum", "rent a digger for the second week of february, there is one for 165 a day",
                "new boots"}},
    };
    for (auto const& [text, sentences] : cases)
        EXPECT_EQ(sentences_with_layout(text), sentences) << text;
}

TEST(PassageText, excerpts_begin_where_the_text_proper_begins)
{
    std::string const body = "Abstract: " + std::string(50, 'x');
    std::pair<std::string, std::string> const cases[] = {
        {"[Document: a.pdf] Results were good.", "Results were good."},
        {"Some Journal, 2021 " + body, body},
        {"Some Journal, 2021 Abstract: short", "Some Journal, 2021 Abstract: short"},
        {std::string(261, 'x') + " " + body, std::string(261, 'x') + " " + body},
        {"call <b>getElementById</b>\nin index.rst", "call **getElementById** in index.rst"},
    };
    for (auto const& [snippet, excerpt] : cases)
        EXPECT_EQ(passage_excerpt(snippet, 420), excerpt);
}

TEST(PassageText, leaves_out_what_the_user_does_not_want)
{
    Texts const budget {" Budget ", ""};
    EXPECT_EQ(
        remove_excluded_sentences("The plan is set. The budget is 5k. Ship it.", budget), "The plan is set. Ship it.");
    EXPECT_EQ(remove_excluded_sentences("the plan, the budget, the team", budget), "the plan, the team");
    EXPECT_EQ(remove_excluded_sentences("budget", budget), "");
    EXPECT_EQ(remove_excluded_sentences(" as it is ", Texts {" "}), " as it is ");
    EXPECT_TRUE(mentions_any_term(budget, "x", "BUDGETS"));
    EXPECT_FALSE(mentions_any_term(Texts {""}, "x"));
}

TEST(PassageText, titles_are_those_of_the_document)
{
    ChatCitation file = passage("paper.pdf", "text");
    EXPECT_EQ(document_title_of(file), "paper.pdf");
    file.file_path_or_url = "C:\\docs\\Real name.pdf\\";
    EXPECT_EQ(document_title_of(file), "Real name.pdf");
    EXPECT_EQ(document_title_of(passage("<b>Quarterly</b> review (Document Passage)", "")), "Quarterly review");
    EXPECT_EQ(document_title_of(passage("x", "a\n**Document Title:** *On Caches*")), "On Caches");
}

TEST(DocumentAuthors, are_found_where_documents_name_them)
{
    struct Case {
        std::vector<ChatCitation> citations;
        Texts authors;
    };
    Case const cases[] = {
        {{passage("a", "**Author(s) / Creator(s):** Jane Roe; John Doe, Jane Roe")}, {"Jane Roe", "John Doe"}},
        {{passage("a", "On Caches\nJane Roe, John Q. Public and Ann Lee\nAbstract We", "Page 1")},
            {"Jane Roe", "Ann Lee"}},
        {{passage("a", "Maria de Souza\nAbstract We", "Page 1")}, {}},
        {{passage("a", "x\nBy: Jane Roe & Ann Lee", "Page 1")}, {"Jane Roe", "Ann Lee"}},
        {{passage("a", "no", "Page 7"), passage("b", "Cite as: Ann Lee and Jane Roe. 2021. On Caches", "Page 1")},
            {"Ann Lee", "Jane Roe"}},
        {{passage("a", "Jane Roe and Ann Lee wrote this", "Page 7")}, {}},
    };
    for (Case const& one : cases) {
        Citations citations;
        for (ChatCitation const& citation : one.citations)
            citations.push_back(&citation);
        auto const found = find_document_authors(citations);
        EXPECT_EQ(found ? found->authors : Texts(), one.authors) << one.citations[0].snippet;
    }
}
