#include "storage/search/chunk_search.h"

#include "base/text.h"
#include "storage/databases/full_text.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using test::artifact;
using test::chunk;

class ChunkSearch : public testing::Test {
protected:
    // Each document has one passage; its identifier tells it.
    void store(std::string const& id, std::string text, std::string title = "Notes")
    {
        ASSERT_TRUE(save_document(*storage, artifact(id, std::move(title)), {chunk(id, 0, std::move(text))}));
    }
    std::string found(std::string_view question, size_t limit = 10, VaultId const& vault = {})
    {
        auto const hits = search_chunks_fts(*storage, vault, question, limit);
        if (!hits)
            return hits.error().message;
        std::vector<std::string> ids;
        for (auto const& hit : *hits)
            ids.push_back(hit.artifact_id);
        return text::join(ids, " ");
    }

    test::TemporaryStorage storage;
};

TEST_F(ChunkSearch, one_damaged_row_does_not_hide_the_others)
{
    store("plan", "The ferry leaves at noon.");
    store("diary", "The ferry was late.");
    ASSERT_TRUE(storage->write({}, [](Connection& db) {
        return db.run(
            "UPDATE document_chunks_v2 SET raw_text = replace(raw_text, 'a', 'b') WHERE artifact_id = 'plan'");
    }));
    auto const hits = search_chunks_fts(*storage, {}, "ferry", 10).value();
    ASSERT_EQ(hits.size(), 2U);
    for (auto const& hit : hits)
        EXPECT_EQ(hit.snippet.find("can't be read") != std::string::npos, hit.artifact_id == "plan") << hit.snippet;
}

TEST_F(ChunkSearch, the_best_passage_comes_first_and_a_full_match_before_a_partial_one)
{
    store("long", "The budget was one of very many things that we talked about over lunch in the garden on that day.");
    store("short", "budget budget budget");
    for (int i = 0; i < 8; ++i)
        store("other" + std::to_string(i), "unrelated words");
    EXPECT_EQ(found("budget"), "short long");
    EXPECT_EQ(found("budget", 0), "short");
    EXPECT_EQ(found("what was the budget over lunch?"), "long short");
    EXPECT_EQ(found("budget zebra"), "short long"); // no passage has both
}

TEST_F(ChunkSearch, a_hit_tells_its_place_and_shows_its_words)
{
    auto passage = chunk("doc_1", 0, "We ship the parser on Friday.");
    passage.page_number = 3;
    passage.byte_start = 5;
    passage.byte_end = 34;
    ASSERT_TRUE(save_document(*storage, artifact("doc_1", "Plan"), {passage}));
    auto const hits = search_chunks_fts(*storage, {}, "where is the ship parser?", 10).value();
    ASSERT_EQ(hits.size(), 1U);
    EXPECT_EQ(hits[0].snippet, "We <b>ship</b> the <b>parser</b> on Friday.");
    EXPECT_EQ(hits[0].locator_label, "Page 3");
    EXPECT_EQ(hits[0].title, "Plan");
    EXPECT_EQ(hits[0].byte_end, 34U);
    EXPECT_GT(hits[0].score, 0);
}

TEST_F(ChunkSearch, short_and_joined_words_find_other_spellings_only_where_none_has_their_own)
{
    store("invoices", "Two invoices are open, and the model was gpt4.");
    store("models", "We tried PHI 3 on the phone.");
    EXPECT_EQ(found("inv"), "invoices");
    EXPECT_EQ(found("GPT 4"), "invoices");
    EXPECT_EQ(found("phi3"), "models");
    store("minutes", "INV is the number of the committee.");
    EXPECT_EQ(found("inv"), "minutes");
}

TEST_F(ChunkSearch, a_quoted_phrase_must_stand_somewhere_in_the_passage)
{
    std::string const far = std::string(900, 'x') + " alpha. " + std::string(900, 'y');
    store("phrase", "release " + far + " release notes");
    store("words", "notes on the release");
    EXPECT_EQ(found("\"release notes\""), "phrase");
    EXPECT_EQ(found("alpha \"release notes\""), "phrase"); // shown around alpha, far from the phrase
    EXPECT_EQ(found("\"release note\""), "");
}

TEST_F(ChunkSearch, without_a_word_in_the_index_texts_are_searched_as_they_stand)
{
    store("inside", "prefixneedlesuffix 100%");
    EXPECT_EQ(found("needle"), "inside");
    EXPECT_EQ(found("%%"), "");
    EXPECT_EQ(found("___"), "");
    EXPECT_EQ(found("?"), "");
}

TEST_F(ChunkSearch, a_word_that_most_passages_hold_counts_only_where_no_other_finds_any)
{
    store("valve", "Ann's valve");
    store("pump", "Ann's pump");
    auto const ranked = [&](std::string_view question) {
        QuestionWords words = question_words(question);
        words[0].passages = 100'000;
        words[0].weight = 0.1;
        return storage->read({}, [&](Connection& db) { return rank_passages(db, {}, {words}); }).value().size();
    };
    EXPECT_EQ(ranked("ann valve"), 1U);
    EXPECT_EQ(ranked("ann"), 2U);
    EXPECT_EQ(ranked("ann zebra"), 2U);
}

TEST_F(ChunkSearch, vaults_are_kept_apart)
{
    store("mine", "secret plan");
    for (int i = 0; i < 3; ++i) {
        auto document = artifact("theirs" + std::to_string(i));
        document.vault_id = "imported";
        auto passage = chunk(document.artifact_id, 0, "plan");
        passage.vault_id = "imported";
        ASSERT_TRUE(save_document(*storage, document, {passage}));
    }
    EXPECT_EQ(found("plan", 2), "mine");
    EXPECT_EQ(found("secret", 2, VaultId("imported")), "");
    EXPECT_EQ(found("plan", 2, VaultId("org:unknown")), "");
}

TEST_F(ChunkSearch, older_passages_are_found_when_the_newer_ones_give_nothing)
{
    ASSERT_TRUE(save_document_artifact(*storage, artifact("old")));
    ASSERT_TRUE(save_legacy_document_chunks(*storage,
        {{.chunk_id = "old#0", .artifact_id = "old", .locator_label = "Line 4", .text_content = "the old budget"}}));
    EXPECT_EQ(found("budget"), "old");
    EXPECT_EQ(found("ld budg"), "old");
    EXPECT_EQ(search_chunks_fts(*storage, {}, "budget", 1).value()[0].snippet, "the old <b>budget</b>");
}

TEST_F(ChunkSearch, compacting_the_file_leaves_passages_and_index_together)
{
    store("first", "apple");
    store("second", "pear");
    ASSERT_TRUE(storage->write({}, [](Connection& db) { return erase_record(db, {}, RecordKind::Document, "first"); }));
    auto const compacted = storage->compact({});
    ASSERT_TRUE(compacted) << compacted.error().message;
    EXPECT_EQ(found("pear"), "second");
    store("second", "plum");
    EXPECT_EQ(found("pear"), "");
    EXPECT_EQ(found("plum"), "second");
}

// Otherwise somebody waits for it now and then.
TEST_F(ChunkSearch, the_index_is_merged_when_there_is_time_and_not_by_writes)
{
    auto const parts = [&] {
        return storage
            ->read({},
                [](Connection& db) {
                    return db.one<int>("SELECT COUNT(DISTINCT segid) FROM document_chunks_fts_v2_idx");
                })
            .value();
    };
    auto const write = [&](int from, int to) {
        for (int i = from; i < to; ++i) {
            std::string const id = std::to_string(i);
            ASSERT_TRUE(save_document(*storage, test::artifact(id),
                {test::chunk(id, 0, "a ferry"), test::chunk(id, 1, "a heron"), test::chunk(id, 2, "a quay")}));
        }
    };
    write(0, 9);
    ASSERT_TRUE(merge_new_full_text(*storage, {}));
    int const merged = parts();
    EXPECT_LT(merged, 4);
    write(9, 49);
    EXPECT_EQ(parts(), merged + 40) << "one for each document";
    ASSERT_TRUE(merge_new_full_text(*storage, {}));
    EXPECT_LT(parts(), 4);
    EXPECT_EQ(storage
                  ->read({},
                      [](Connection& db) {
                          return db.one<int>("SELECT COUNT(*) FROM document_chunks_fts_v2('heron OR quay')");
                      })
                  .value(),
        98);
}

TEST_F(ChunkSearch, a_pasted_log_is_a_question_like_any_other)
{
    for (int i = 0; i < 50; ++i)
        store("doc" + std::to_string(i), "at module.function" + std::to_string(i) + " (src/main.rs:12)");
    std::string log;
    for (int i = 0; i < 5000; ++i)
        log += "at module.function" + std::to_string(i) + " (src/main.rs:" + std::to_string(i) + ")\n";
    EXPECT_THAT(found(log, 3), testing::HasSubstr("doc"));
    EXPECT_EQ(found(std::string(100'000, 'a')), "");
}
