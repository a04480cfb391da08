#include "llm/engines/local_answer.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::llm;

// What the reader sees of an answer that comes in these pieces; "refused" when nothing is to be seen.
static std::string seen(std::vector<std::string> const& deltas, LocalAnswer::Limits limits, size_t* taken = nullptr)
{
    std::string text;
    LocalAnswer answer(
        [&](std::string_view piece) -> Result<void> {
            text += piece;
            return {};
        },
        limits);
    size_t count = 0;
    while (count < deltas.size() && answer.take(deltas[count++]).value()) { }
    EXPECT_TRUE(answer.finish());
    if (taken)
        *taken = count;
    return answer.is_refusal() ? "refused" + text : text;
}

TEST(LocalAnswer, a_claim_to_know_nothing_is_never_seen_when_passages_are_there)
{
    std::string const refusal = "I'm sorry, but I DON'T have access to that.";
    std::string const late = std::string(220, 'x') + refusal;
    EXPECT_EQ(seen({"I'm sorry, but ", "I don't have access to", " it"}, {.is_grounded = true}), "refused");
    EXPECT_EQ(seen({refusal}, {.is_grounded = true}), "refused");
    EXPECT_EQ(seen({refusal}, {}), refusal);
    EXPECT_EQ(seen({refusal + " But see [3]."}, {.is_grounded = true}), refusal + " But see [3].");
    EXPECT_EQ(seen({late}, {.is_grounded = true}), late);
    EXPECT_EQ(seen({"I don't"}, {.is_grounded = true}), "I don't");
    // It begins like an answer, so it is read at once, and taken back when the claim comes.
    size_t taken = 0;
    EXPECT_EQ(seen({"Thank", " you. ", "I don't have access to", " it"}, {.is_grounded = true}, &taken),
        "refusedThank you. ");
    EXPECT_EQ(taken, 3);
}

TEST(LocalAnswer, ends_where_the_model_repeats_itself_or_runs_on)
{
    std::string const sentence = "The quick brown fox jumps over the lazy dog while the band plays on and on again. ";
    size_t taken = 0;
    std::vector<std::string> const loop(20, sentence);
    EXPECT_EQ(seen(loop, {}, &taken).size(), sentence.size() * 3);
    EXPECT_EQ(taken, 4);
    EXPECT_EQ(repetition_cut(sentence + sentence + sentence + sentence), sentence.size() + 2);
    EXPECT_FALSE(repetition_cut(std::string(400, ' ')));

    std::vector<std::string> words;
    for (int i = 1000; i < 2000; ++i)
        words.push_back(std::to_string(i) + " ");
    EXPECT_EQ(seen(words, {.token_cap = 10}).size(), 64 * 5);
    EXPECT_EQ(seen(words, {.token_cap = 100}).size(), 600);
}
