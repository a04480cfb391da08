#include "storage/search/vector_search.h"

#include "storage/documents/embeddings.h"
#include "support/temporary_storage.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::storage;

namespace {

vector::Int8Embedding direction(float x, float y, float z = 0)
{
    return vector::quantize_int8(std::vector<float> {x, y, z}).value();
}

struct VectorSearchTest : testing::Test {
    void write(std::string const& id, vector::Int8Embedding const& embedding, VaultId vault = {},
        std::string_view model = "m", std::string_view summary = "what it says")
    {
        std::string const title = "Title of " + id;
        Int8EmbeddingRow const row {.target_id = id,
            .target_kind = EmbeddingTargetKind::DocumentChunk,
            .vault = vault,
            .model_name = model,
            .embedding = embedding,
            .summary_text = summary,
            .app_name = title};
        ASSERT_TRUE(upsert_int8_embeddings(*storage, {&row, 1}));
    }
    std::string nearest(
        vector::Int8Embedding const& query, VaultId vault = {}, std::string_view model = "m", size_t count = 10)
    {
        std::string ids;
        auto const hits = search_vectors_int8(*storage, vault, model, query.values, count).value();
        for (SessionEmbeddingHit const& hit : hits)
            ids += hit.target_id + " ";
        return ids;
    }
    test::TemporaryStorage storage;
};

} // namespace

TEST_F(VectorSearchTest, finds_what_was_written_a_moment_ago)
{
    EXPECT_EQ(nearest(direction(1, 0)), "");
    write("east", direction(1, 0.1f), {}, "m", "sunrise");
    write("north", direction(0, 1));
    EXPECT_EQ(nearest(direction(1, 0)), "east north ");
    write("north", direction(1, 0)); // it moved
    write("south", direction(0, -1));
    EXPECT_EQ(nearest(direction(1, 0)), "north east south ");
    EXPECT_EQ(nearest(direction(1, 0), {}, "m", 1), "north ");
    ASSERT_TRUE(storage->write(VaultId(),
        [](Connection& db) { return db.run("DELETE FROM session_embeddings_int8 WHERE target_id = 'north'"); }));
    EXPECT_EQ(nearest(direction(1, 0)), "east south ");

    auto const hits = search_vectors_int8(*storage, {}, "m", direction(1, 0).values, 1).value();
    EXPECT_EQ(hits[0].summary_text, "sunrise");
    EXPECT_EQ(hits[0].app_name, "Title of east");
    EXPECT_GT(hits[0].score, 0.99f);
}

TEST_F(VectorSearchTest, models_lengths_and_vaults_are_never_mixed)
{
    write("ours", direction(1, 0));
    write("other model", direction(1, 0), {}, "n");
    write("longer", vector::quantize_int8(std::vector<float> {1, 0, 0, 0}).value());
    write("other vault", direction(1, 0), VaultId("older"));
    write("own file", direction(1, 0), VaultId("org:acme"));
    EXPECT_EQ(nearest(direction(1, 0)), "ours ");
    EXPECT_EQ(nearest(direction(1, 0), {}, "n"), "other model ");
    EXPECT_EQ(nearest(direction(1, 0), VaultId("older")), "other vault ");
    EXPECT_EQ(nearest(direction(1, 0), VaultId("org:acme")), "own file ");
    EXPECT_EQ(nearest(direction(1, 0), VaultId("org:nobody")), "");
}

TEST_F(VectorSearchTest, an_empty_question_gets_the_newest_rows)
{
    for (int64_t start : {1, 3, 2}) {
        vector::Int8Embedding const embedding = direction(1, 0);
        std::string const id = std::to_string(start);
        Int8EmbeddingRow const row {
            .target_id = id, .vault = {}, .model_name = "m", .embedding = embedding, .start_time = start};
        ASSERT_TRUE(upsert_int8_embeddings(*storage, {&row, 1}));
    }
    EXPECT_EQ(nearest({}, {}, "m", 2), "3 2 ");
}

TEST_F(VectorSearchTest, questions_go_on_while_rows_are_written_and_linked)
{
    std::atomic<bool> written = false;
    std::vector<std::jthread> askers;
    for (int i = 0; i < 3; ++i) {
        askers.emplace_back([&] {
            while (!written)
                EXPECT_TRUE(search_vectors_int8(*storage, {}, "m", direction(1, 0).values, 5));
        });
    }
    for (int i = 0; i < 100; ++i) {
        std::string const id = "row " + std::to_string(i);
        write(id, direction(float(i + 1), float(100 - i)));
        EXPECT_EQ(nearest(direction(1, 0), {}, "m", 1), id + " ");
    }
    written = true;
    askers.clear();
    storage->vector_indexes().wait_until_idle();
    EXPECT_EQ(nearest(direction(1, 0), {}, "m", 2), "row 99 row 98 ");
}

TEST_F(VectorSearchTest, a_look_for_changes_reads_an_index_only)
{
    std::string plan;
    ASSERT_TRUE(storage->read(VaultId(), [&](Connection& db) {
        return db.each(
            "EXPLAIN QUERY PLAN SELECT created_at_ms, rowid FROM session_embeddings_int8 WHERE vault_id = ?1 "
            "ORDER BY created_at_ms, rowid",
            [&](Row const& row) { plan += row.get<std::string>(3) + "\n"; }, "personal");
    }));
    EXPECT_NE(plan.find("COVERING INDEX"), plan.npos) << plan;
    EXPECT_EQ(plan.find("TEMP"), plan.npos) << plan;
}
