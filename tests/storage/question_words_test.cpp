#include "storage/search/question_words.h"

#include "base/text.h"
#include "storage/documents/documents.h"
#include "storage/search/excerpts.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::storage;
using testing::HasSubstr;

TEST(QuestionWords, carry_the_meaning_in_all_their_forms)
{
    struct Case {
        std::string_view question;
        std::string_view expression;
    };
    Case const cases[] = {
        {"Where are the databases?", R"("databas"*)"},
        {"which ferries stay", R"("ferr"* OR "stay"*)"},
        {"finally planned monthly spelling", R"("final"* OR "plan"* OR "month"* OR "spell"*)"},
        {"who is it", R"("who" OR "is" OR "it")"}, // nothing else is left
        {"Wann öffnet das Museum", R"("offnet"* OR "museum"*)"},
        {"Was hat die Beraterin empfohlen?", R"("beraterin"* OR "empfohlen"*)"},
        {"what hat does the man like", R"("hat" OR "man" OR "like"*)"},
        {"the CVs in notes-2.md", R"("cvs" OR "notes 2 md" OR "note"* OR "md")"},
        {"C++ or g#", R"("c++" OR "g#")"},
        {"Anna's class", R"("anna"* OR "class"*)"},
        {"x NEAR(a\"b) -c* ^d", R"("x" OR "near a b" OR "near"* OR "c" OR "d")"},
        {" ?! ", ""},
    };
    for (auto const& [question, expression] : cases)
        EXPECT_EQ(any_word_expression(question_words(question)), expression) << question;
    std::vector<std::string> const phrases {"release \"notes\""};
    EXPECT_EQ(any_word_expression(question_words("budget"), phrases),
        R"(("release notes") AND ("release notes" OR "budget"*))");
}

TEST(QuestionWords, are_found_where_the_index_finds_them)
{
    auto const found = [](std::string_view question, std::string_view text) {
        return mark_words(question_words(question), text);
    };
    EXPECT_EQ(found("database notes-2.md", "Databases, notes 2 (md), my_database. CVE"),
        "<b>Databases</b>, <b>notes 2 (md</b>), my_<b>database</b>. CVE");
    EXPECT_EQ(found("cv offnung", "CV, CVE, Öffnungszeiten"), "<b>CV</b>, CVE, <b>Öffnungszeiten</b>");
}

TEST(QuestionWords, that_no_passage_holds_are_taken_for_slips)
{
    test::TemporaryStorage storage;
    for (std::string const id : {"a", "b"})
        ASSERT_TRUE(storage::save_document(*storage, test::artifact(id),
            {test::chunk(id, 0, "The restaurant received no invoice with it. Restaurateur " + id)}));
    auto const weighed = [&](std::string_view question) {
        QuestionWords words = question_words(question);
        EXPECT_TRUE(storage->read({}, [&](storage::Connection& db) { return weigh(db, words); }));
        return any_word_expression(words);
    };
    EXPECT_EQ(weighed("recieved"), R"("receiv"*)");
    EXPECT_EQ(weighed("restaurnat"), R"("restaurant"*)");
    EXPECT_EQ(weighed("passport"), R"("passport"*)");
    EXPECT_EQ(weighed("invoice"), R"("invoice"*)");
    EXPECT_EQ(weighed("invoice whith"), R"("invoice"*)");
}

TEST(Excerpts, show_the_best_part_and_nothing_twice)
{
    std::string const filler(900, '-');
    std::string const passage = filler + "\nThe valve opens first. " + filler;
    QuestionWords const words = question_words("valve opens");
    Excerpts excerpts(words, 600);
    EXPECT_THAT(excerpts.next(passage, 0, {}).value(), testing::StartsWith("The valve opens first. --"));

    std::string const list = "One.\nTwo.\nThree.\nA valve.\nFive.\nSix.\nSeven.\n" + filler;
    EXPECT_EQ(Excerpts(words, 26).next(list, 0, {}), "Three.\nA valve.\nFive.\nSix....");

    std::vector<records::DocumentChunkV2> around;
    for (std::string_view text : {"Remarks.\nMore remarks.", "The pump.", "It has a valve."})
        around.push_back(test::chunk("doc", uint32_t(around.size()), std::string(text)));
    EXPECT_EQ(excerpts.next("The pump.", 1, around), "Remarks.\nMore remarks.\n\nThe pump.\n\nIt has a valve.");
    EXPECT_EQ(excerpts.next("It has a valve.", 2, around), std::nullopt);
    EXPECT_EQ(Excerpts(words, 30).next("The pump.", 1, around), "The pump.\n\nIt has a valve.");
}
