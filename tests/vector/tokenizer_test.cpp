#include "vector/tokenizer.h"

#include "platform/files.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::vector;

namespace {

// Identifiers count from 0 in this order: [PAD] [UNK] [CLS] [SEP], then the words.
Tokenizer tokenizer_of(std::vector<std::string> const& words, size_t most_tokens = 16)
{
    std::string vocabulary = R"("[PAD]":0,"[UNK]":1,"[CLS]":2,"[SEP]":3)";
    for (size_t i = 0; i < words.size(); ++i)
        vocabulary += ",\"" + words[i] + "\":" + std::to_string(4 + i);
    std::string const json = R"({"normalizer":{"type":"BertNormalizer","lowercase":true},
        "post_processor":{"type":"BertProcessing","sep":["[SEP]",3],"cls":["[CLS]",2]},
        "model":{"type":"WordPiece","unk_token":"[UNK]","vocab":{)"
        + vocabulary + "}}}";
    test::TemporaryHome const folder;
    EXPECT_TRUE(platform::replace_file(folder.path() / "tokenizer.json", bytes_of(json)));
    return Tokenizer::load(folder.path() / "tokenizer.json", most_tokens).value();
}

} // namespace

TEST(Tokenizer, cuts_texts_as_the_model_was_taught)
{
    Tokenizer const tokenizer = tokenizer_of({"play", "##ing", "##s", "cafe", ",", "日", "un", "don", "'", "t"});
    struct Case {
        std::string_view text;
        std::vector<int64_t> ids;
    };
    for (Case const& expected : std::vector<Case> {
             {"Playing plays", {2, 4, 5, 4, 6, 3}},
             {"Café,\u00a0play", {2, 7, 8, 4, 3}},
             {"日日", {2, 9, 9, 3}},
             {"unplayed", {2, 1, 3}}, // a word is known in all its pieces or not at all
             {"don't", {2, 11, 12, 13, 3}},
             {"pl\u200bay\x01", {2, 4, 3}}, // invisible characters
             {"[SEP]", {2, 1, 1, 1, 3}}, // what a user writes is never an order to the model
             {"", {2, 3}},
         })
        EXPECT_EQ(tokenizer.encode(std::array {expected.text}).ids, expected.ids) << expected.text;
}

TEST(Tokenizer, fills_up_and_cuts_to_one_length)
{
    Tokenizer const tokenizer = tokenizer_of({"a", "b"}, 7);
    TokenBatch const batch = tokenizer.encode(std::array<std::string_view, 2> {"a", "b b b b b b b b b"});
    EXPECT_EQ(batch.length, 7u);
    EXPECT_EQ(batch.ids, (std::vector<int64_t> {2, 4, 3, 0, 0, 0, 0, 2, 5, 5, 5, 5, 5, 3}));
    EXPECT_EQ(batch.attention_mask, (std::vector<int64_t> {1, 1, 1, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1}));

    TokenBatch const pairs = tokenizer.encode_pairs("a", std::array<std::string_view, 2> {"b b b b b", "b"});
    EXPECT_EQ(pairs.ids, (std::vector<int64_t> {2, 4, 3, 5, 5, 5, 3, 2, 4, 3, 5, 3, 0, 0}));
    EXPECT_EQ(pairs.type_ids, (std::vector<int64_t> {0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 1, 1, 0, 0}));
    EXPECT_EQ(tokenizer.encode_pairs("a a a a", std::array<std::string_view, 1> {"b b b"}).ids,
        (std::vector<int64_t> {2, 4, 4, 3, 5, 5, 3}));
}
