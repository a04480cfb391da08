#include "llm/answer/key_sentence.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::llm;
using records::ChatCitation;

namespace {
std::vector<ChatCitation> const FOUND = {
    {.citation_index = 1,
        .source_kind = "plainText",
        .title = "Lease, van",
        .snippet = "LEASE of a van\n1. The lease runs for 48 months, until 31 March 2028.\n2. The monthly rate is 389 "
                   "euros.\nIt may be ended with a notice of three months.\nEach further kilometre costs 9 cents."},
    {.citation_index = 2,
        .source_kind = "email",
        .title = "Sun sail posts",
        .file_path_or_url = "/mail/welder.eml",
        .snippet = "Subject: Sun sail posts\nShall we pay for the posts?\nThey want 1,920 euros for both. My number is "
                   "0316 555 0190.\n\nHi Ann,\nthat works. Bring the safety certificate, because the old one that you "
                   "have runs out on\nthe 31st. You still owe him 250"},
    {.citation_index = 3,
        .source_kind = "plainText",
        .title = "Ideas",
        .snippet =
            "Ideas\nask Lukas about pictures\nrent a digger for february, there is one for 165 a day\nbirthday Ines 9 "
            "march"},
    {.citation_index = 4,
        .source_kind = "pdf",
        .title = "Invoice",
        .snippet = "| Wall | 4,730.00 |\n| Total | 7,656.00 |"},
    {.citation_index = 5,
        .source_kind = "Csv",
        .title = "Exams",
        .snippet = "Course,Date,Grade\nAnatomy,2026-02-12,7.5\nStatistics,2026-06-25,5.5"},
    {.citation_index = 6,
        .source_kind = "Decision",
        .title = "Decision: No skylights",
        .snippet = "**No skylights**: Too hot in summer; the architect gets larger windows."},
};

std::string answer(std::string_view question)
{
    Citations documents;
    for (ChatCitation const& one : FOUND)
        documents.push_back(&one);
    KeySentences const sentences(question, storage::question_words(question));
    std::ranges::stable_sort(documents, std::greater(), [&](auto const* one) { return sentences.share_of(*one); });
    return sentences.answer_in(documents);
}
} // namespace

TEST(KeySentences, tell_what_the_question_asks_for)
{
    std::pair<char const*, char const*> const cases[] = {
        {"what does the van cost a month", "The monthly rate is 389 euros."},
        {"how long does the lease of the van run", "The lease runs for 48 months, until 31 March 2028."},
        {"how much are the posts", "They want 1,920 euros for both."},
        {"notice period of the van lease", "It may be ended with a notice of three months."},
        {"phone number of the welder", "My number is 0316 555 0190."},
        {"safety certificate", "Bring the safety certificate, because the old one that you have runs out on the 31st."},
        {"how much do I owe", "You still owe him 250"},
        {"when is the birthday of ines", "birthday Ines 9 march"},
        {"total of the invoice", "| Total | 7,656.00 |"},
        {"sun sail posts", ""}, // the subject only says the same, and a question answers nothing
        {"statistics grade", "Statistics,2026-06-25,5.5"},
        {"ideas for lukas", "ask Lukas about pictures"},
        {"who repairs the roof of the boathouse", ""},
        {"how do I rent a digger", ""}, // takes more than a sentence
        {"compare the lease with the invoice", ""},
        {"when did I last ask Lukas about pictures", ""},
        {"why are there no skylights", "Too hot in summer; the architect gets larger windows."},
    };
    for (auto const& [question, sentence] : cases)
        EXPECT_EQ(answer(question), sentence) << question;

    // The first passage has a worse one, so there is doubt about both.
    KeySentences const rate("what is the monthly rate", storage::question_words("what is the monthly rate"));
    EXPECT_NE(rate.answer_in({&FOUND[0], &FOUND[1]}), "");
    EXPECT_EQ(rate.answer_in({&FOUND[1], &FOUND[0]}), "");
}
