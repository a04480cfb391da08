#include "llm/answer/citation_verifier.h"

#include <chrono>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::llm;
using Texts = std::vector<std::string>;

static CitedPassage passage(std::string text, std::string id = "c1")
{
    CitedPassage passage;
    passage.chunk_id = std::move(id);
    passage.text = std::move(text);
    passage.byte_start = 1000;
    passage.byte_end = 1000 + passage.text.size();
    return passage;
}

static std::string const CACHE = "It is old. The cache evicts the oldest page first. Nobody knows why.";

TEST(CitationVerifier, splits_answers_and_ignores_markers)
{
    std::pair<char const*, Texts> const cases[] = {
        {" \n ", {}},
        {"Dr. Smith wrote it. It works.", {"Dr. Smith wrote it.", "It works."}},
        {"## Results. All\nFirst line\nSecond line.", {"## Results. All", "First line", "Second line."}},
        {"At the end.Next one", {"At the end.Next one"}},
        {"We ran the setup. It works.", {"We ran the setup. It works."}}, // like "p. 4"
        {"So [1] [2, 3]  it [doc_7] is [Page 4] a[0] [see note] [Citation] [Citation 2] [1][2].",
            {"So it is a[0] [see note] [Citation 2] [2]."}},
    };
    for (auto const& [answer, expected] : cases) {
        Texts found;
        for (AttributedSentence const& sentence : verify_long_citations(answer, {})) {
            EXPECT_TRUE(sentence.is_hallucination_pruned && !sentence.has_citation);
            EXPECT_EQ(sentence.sentence_index, found.size());
            found.push_back(sentence.sentence_text);
        }
        EXPECT_EQ(found, expected);
    }
}

TEST(CitationVerifier, quotes_the_sentence_that_supports_a_claim)
{
    std::vector<CitedPassage> const passages {passage("Invoices are kept for ten years.", "c0"), passage(CACHE),
        passage(CACHE, "c2"), passage("cache is fast", "short")};
    auto const result = verify_long_citations(
        "The cache evicts the oldest page first [1]. It was made by elves in 1970. Cache is fast.", passages);
    ASSERT_EQ(result.size(), 3u);
    ASSERT_EQ(result[0].citations.size(), 1u);
    VerifiedCitation const& citation = result[0].citations[0];
    EXPECT_EQ(result[0].sentence_text, "The cache evicts the oldest page first [1].");
    EXPECT_EQ(citation.chunk_id, "c1");
    EXPECT_EQ(citation.exact_quote, "The cache evicts the oldest page first.");
    EXPECT_EQ(CACHE.substr(citation.byte_start - 1000, citation.byte_end - citation.byte_start),
        " The cache evicts the oldest page first.");
    EXPECT_TRUE(result[1].is_hallucination_pruned);
    ASSERT_TRUE(result[2].has_citation);
    EXPECT_EQ(result[2].citations[0].exact_quote, "cache is fast");
}

TEST(CitationVerifier, quotes_from_a_passage_that_repeats_itself)
{
    std::string words = "ferry ferry ferry ";
    while (words.size() < 100'000)
        words += words;
    auto const start = std::chrono::steady_clock::now();
    std::vector<CitedPassage> const passages {passage(words + "\nThe last ferry leaves at nine.")};
    auto const result = verify_long_citations(words.substr(0, 1800) + ".\nThe last ferry leaves at nine.", passages);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20)); // hours, if each place is searched
    ASSERT_TRUE(result.at(1).has_citation);
    EXPECT_EQ(result[1].citations[0].exact_quote, "The last ferry leaves at nine.");
}

TEST(CitationVerifier, compares_vectors_of_one_model_only)
{
    // The stored vector would match; the model at hand makes others.
    CitedPassage stored = passage("wholly other words than those above");
    stored.embedding = Bytes(384, 1);
    auto const embed = [](std::string_view text) -> Result<vector::Int8Embedding> {
        return vector::Int8Embedding {std::vector<int8_t>(512, text.find("words") == text.npos ? 1 : -1), 1};
    };
    EXPECT_FALSE(verify_long_citations("The claim of it all.", std::vector {stored}, embed)[0].has_citation);
    // 65 of 100 points for the words, 35 for the meaning.
    auto const agree = [](std::string_view) -> Result<vector::Int8Embedding> {
        return vector::Int8Embedding {std::vector<int8_t>(384, 1), 1};
    };
    AttributedSentence const half =
        verify_long_citations("Wholly other nonsense here.", std::vector {stored}, agree)[0];
    EXPECT_FALSE(half.has_citation); // 0.65 * 2/4 + 0.35
    AttributedSentence const most = verify_long_citations("Wholly other words here.", std::vector {stored}, agree)[0];
    ASSERT_TRUE(most.has_citation); // 0.65 * 3/4 + 0.35
    EXPECT_NEAR(most.citations[0].alignment_score, 0.8375, 1e-6);
}
