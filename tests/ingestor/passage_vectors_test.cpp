#include "ingestor/passage_vectors.h"

#include "net/http_client.h"
#include "storage/documents/documents.h"
#include "storage/documents/embeddings.h"
#include "storage/erasure/erasure.h"
#include "storage/search/vector_search.h"
#include "support/documents.h"
#include "support/embedding_model.h"
#include "support/temporary_storage.h"
#include "vector/local_embedding_engine.h"

#include <gtest/gtest.h>

using namespace vembra;

struct PassageVectorsTest : testing::Test {
    void store(std::string const& id, std::vector<std::string> const& texts)
    {
        std::vector<records::DocumentChunkV2> chunks;
        for (std::string const& text : texts)
            chunks.push_back(test::chunk(id, uint32_t(chunks.size()), text));
        ASSERT_TRUE(storage::save_document(*storage, test::artifact(id, "About " + id), chunks));
    }
    std::string nearest(std::string_view question, size_t count = 1)
    {
        auto const hits = storage::search_vectors_int8(
            *storage, {}, embedder.model_name(), embedder.embed_question(question).value().values, count)
                              .value();
        std::string ids;
        for (auto const& hit : hits)
            ids += hit.target_id + " ";
        return ids;
    }

    test::TemporaryStorage storage;
    std::filesystem::path models = storage.home() / "models";
    vector::LocalEmbeddingEngine embedder {{.models_folder = models}, net::make_http_client()};
};

TEST_F(PassageVectorsTest, documents_from_before_the_model_came_are_found_by_meaning)
{
    store("a", {"the car has a motor", "tea in the garden"});
    store("b", {"nothing of that"});
    EXPECT_FALSE(ingestor::embed_document(*storage, embedder, {}, "a"));
    ingestor::embed_missing_documents(*storage, embedder, {});

    test::make_tiny_model(models, "car motor tea garden nothing");
    ingestor::embed_missing_documents(*storage, embedder, {});
    EXPECT_EQ(nearest("tea garden"), "a#1 ");
    EXPECT_EQ(nearest("nothing"), "b#0 ");
    EXPECT_TRUE(storage::list_documents_without_vectors(*storage, {}, embedder.model_name(), 384)->empty());
    EXPECT_EQ(storage::list_documents_without_vectors(*storage, {}, "another model", 384)->size(), 2u);
    EXPECT_EQ(storage::list_documents_without_vectors(*storage, {}, embedder.model_name(), 256)->size(), 2u);

    auto const chunks = storage::load_artifact_chunks_v2(*storage, "a").value();
    EXPECT_EQ(chunks[0].embedding_int8.size(), 384u);
    EXPECT_EQ(chunks[0].raw_text, "the car has a motor");
}

TEST_F(PassageVectorsTest, a_long_document_is_embedded_at_even_distances)
{
    test::make_tiny_model(models, "car tea");
    std::vector<std::string> texts(100, "car");
    texts.back() = "tea";
    store("long", texts);
    EXPECT_TRUE(ingestor::embed_document(*storage, embedder, {}, "long"));
    EXPECT_EQ(nearest("tea"), "long#99 ");
    std::string const all = nearest("car", 100);
    EXPECT_EQ(std::count(all.begin(), all.end(), ' '), 48);
}

TEST_F(PassageVectorsTest, a_model_that_steps_in_embeds_each_document_once)
{
    test::make_tiny_model(models, "car", "bge-small-en-v1.5-q");
    store("a", {"the car"});
    auto const written_at = [&] {
        vector::LocalEmbeddingEngine next_start {{.models_folder = models}, net::make_http_client()};
        ingestor::embed_missing_documents(*storage, next_start, {});
        return storage->read({}, [](storage::Connection& db) {
            return db.one<int64_t>("SELECT created_at_ms FROM session_embeddings_int8");
        });
    };
    int64_t const first = written_at().value();
    EXPECT_EQ(written_at().value(), first);
}

TEST_F(PassageVectorsTest, what_is_deleted_while_it_is_embedded_stays_deleted)
{
    struct SlowEmbedder : vector::Embedder {
        Result<std::vector<vector::Int8Embedding>> embed(std::vector<std::string_view> const& texts) override
        {
            meanwhile();
            return std::vector<vector::Int8Embedding>(texts.size(), {{1, 2}, 1});
        }
        std::string model_name() const override { return "slow"; }
        size_t dims() const override { return 2; }
        std::function<void()> meanwhile;
    } slow;
    store("a", {"secret plans"});
    slow.meanwhile = [&] {
        ASSERT_TRUE(storage->write({},
            [](storage::Connection& db) { return storage::erase_record(db, {}, storage::RecordKind::Document, "a"); }));
    };
    EXPECT_TRUE(ingestor::embed_document(*storage, slow, {}, "a"));
    EXPECT_EQ(
        storage
            ->read(
                {}, [](storage::Connection& db) { return db.one<int>("SELECT count(*) FROM session_embeddings_int8"); })
            .value(),
        0);
}
