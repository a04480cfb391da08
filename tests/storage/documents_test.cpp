#include "storage/documents/documents.h"

#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/erasure.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using test::artifact;
using test::chunk;

class Documents : public testing::Test {
protected:
    int64_t count(std::string const& from, VaultId const& vault = {})
    {
        return storage->read(vault, [&](Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM " + from); })
            .value();
    }
    DocumentArtifact stored(std::string const& id)
    {
        return storage
            ->read(
                {}, [&](Connection& db) { return load<DocumentArtifact>(db, nullptr, "WHERE artifact_id = ?1", id); })
            .value()
            .at(0);
    }

    test::TemporaryStorage storage;
};

TEST_F(Documents, a_second_save_keeps_what_only_the_first_one_knew)
{
    DocumentArtifact first = artifact("doc_1");
    first.project_name = "Alpha";
    first.source_kind = records::DocumentSourceKind::Pdf;
    ASSERT_TRUE(save_document(*storage, first, {chunk("doc_1", 0, "one"), chunk("doc_1", 1, "two")}));

    DocumentArtifact second = artifact("doc_1", "Renamed");
    second.first_seen_ms = 9000;
    second.last_accessed_ms = 9000;
    ASSERT_TRUE(save_document_artifact(*storage, second));

    DocumentArtifact expected = first;
    expected.title = "Renamed";
    expected.last_accessed_ms = 9000;
    expected.chunk_count = 2;
    EXPECT_EQ(stored("doc_1"), expected);
}

TEST_F(Documents, a_passage_that_is_told_twice_at_once_is_stored_as_it_was_told_last)
{
    ASSERT_TRUE(save_document_artifact(*storage, artifact("doc_1")));
    ASSERT_TRUE(save_document_chunks_v2(*storage, {chunk("doc_1", 0, "ferry"), chunk("doc_1", 0, "harbour")}));
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'harbour'"), 1);
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'ferry'"), 0);
}

TEST_F(Documents, passages_are_sealed_and_read_back_in_order)
{
    DocumentChunkV2 first = chunk("doc_1", 0, "enc:v1:a page about our own format");
    first.page_number = 3;
    first.embedding_int8 = {1, 255};
    DocumentChunkV2 const second = chunk("doc_1", 1, "plain words");
    ASSERT_TRUE(save_document(*storage, artifact("doc_1"), {second, first}));

    EXPECT_EQ(load_artifact_chunks_v2(*storage, "doc_1").value(), (std::vector {first, second}));
    EXPECT_EQ(count("document_chunks_v2 WHERE raw_text LIKE 'enc:v1:%' AND raw_text NOT LIKE '%page%'"), 2);
    EXPECT_EQ(count("document_chunks_v2 WHERE typeof(embedding_int8) = 'blob'"), 2);
    EXPECT_TRUE(load_artifact_chunks_v2(*storage, "doc_2").value().empty());
}

TEST_F(Documents, a_shorter_text_leaves_nothing_of_the_longer_one)
{
    std::vector chunks {chunk("doc_1", 0, "apple"), chunk("doc_1", 1, "pear"), chunk("doc_1", 2, "plum")};
    std::vector<LegacyDocumentChunk> const legacy {{.chunk_id = "doc_1#2", .artifact_id = "doc_1"}};
    ASSERT_TRUE(save_document(*storage, artifact("doc_1"), chunks, legacy));
    ASSERT_TRUE(storage->write({}, [](Connection& db) {
        return db.execute("INSERT INTO session_embeddings_int8 (target_id, target_kind, model_name, scale, vec_int8, "
                          "summary_text, text_blake3, app_name, app_category, start_time, created_at_ms) "
                          "SELECT chunk_id, 'documentChunk', '', 1, x'', '', '', '', '', 0, 0 FROM document_chunks_v2");
    }));

    chunks = {chunk("doc_1", 0, "cherry"), chunk("doc_1", 1, "pear")};
    chunks[1].embedding_int8 = {1};
    ASSERT_TRUE(save_document(*storage, artifact("doc_1"), chunks));
    EXPECT_EQ(stored("doc_1").chunk_count, 2);
    EXPECT_EQ(count("document_chunks"), 0);
    EXPECT_EQ(count("document_chunks_fts_v2"), 2);
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'apple OR plum'"), 0);
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'cherry'"), 1);
    EXPECT_EQ(count("session_embeddings_int8"), 1); // of the passage that has a vector again
}

TEST_F(Documents, a_failing_passage_stores_nothing_of_its_vault_and_earlier_vaults_stay)
{
    EXPECT_FALSE(save_document(*storage, artifact("doc_1"), {chunk("doc_1", 0, "a"), chunk("doc_unknown", 0, "b")}));
    EXPECT_EQ(count("document_artifacts"), 0);

    DocumentArtifact in_team = artifact("doc_2");
    in_team.vault_id = " org:acme ";
    ASSERT_TRUE(save_document_artifact(*storage, in_team));
    DocumentChunkV2 good = chunk("doc_2", 0, "kept");
    good.vault_id = "org:acme";
    EXPECT_FALSE(save_document_chunks_v2(*storage, {chunk("doc_unknown", 0, "refused"), good}));
    EXPECT_EQ(count("document_chunks_v2", VaultId("org:acme")), 1);
    EXPECT_EQ(load_artifact_chunks_v2(*storage, "doc_2").value().at(0), good);
}

TEST_F(Documents, the_first_document_of_a_team_makes_its_vault)
{
    DocumentArtifact document = artifact("doc_1");
    document.vault_id = "org:acme";
    DocumentChunkV2 passage = chunk("doc_1", 0, "ours");
    passage.vault_id = "org:acme";
    ASSERT_TRUE(save_document(*storage, document, {passage}));
    EXPECT_EQ(load_artifact_chunks_v2(*storage, "doc_1").value(), std::vector {passage});
    EXPECT_EQ(list_document_artifacts(*storage, VaultId("org:acme"), 10).value().size(), 1U);
    EXPECT_TRUE(list_document_artifacts(*storage, VaultId("org:other"), 10).value().empty());
}

TEST_F(Documents, a_window_leaves_out_the_overviews_and_the_overview_list_takes_one_for_each_document)
{
    auto overview = chunk("doc_1", 1, "written overview");
    overview.chunk_id = "doc_1#intel_overview";
    auto headed = chunk("doc_1", 2, "headed");
    headed.section_heading = "Executive OVERVIEW";
    ASSERT_TRUE(save_document(*storage, artifact("doc_1"), {chunk("doc_1", 0, "zero"), overview, headed}));
    DocumentArtifact newer = artifact("doc_2");
    newer.last_accessed_ms = 9000;
    auto other = headed;
    other.chunk_id = "doc_2#2";
    other.artifact_id = "doc_2";
    ASSERT_TRUE(save_document(*storage, newer, {other}));

    auto const answer = storage->read({}, [](Connection& db, ColumnCipher const& cipher) -> Result<std::string> {
        std::string seen;
        for (auto const& chunk : TRY(load_chunk_window(db, cipher, "doc_1", 0, 2)))
            seen += chunk.chunk_id + " ";
        for (auto const& [document, chunk] : TRY(load_artifacts_with_chunks(db, cipher, 32, 8)))
            seen += document.artifact_id + ":" + chunk.raw_text + " ";
        return seen;
    });
    EXPECT_EQ(answer.value(), "doc_1#0 doc_1:written overview doc_2:headed ");
}

TEST_F(Documents, a_deletion_from_another_device_takes_everything_along)
{
    ASSERT_TRUE(save_document(*storage, artifact("doc_1"), {chunk("doc_1", 0, "a"), chunk("doc_1", 1, "b")}));
    auto const purge = [&](std::string_view id) {
        return storage->write({}, [&](Connection& db) { return erase_record(db, {}, RecordKind::Passage, id); })
            .value();
    };
    EXPECT_TRUE(purge("doc_1#0"));
    EXPECT_FALSE(purge("doc_1#0"));
    EXPECT_EQ(count("document_chunks_fts_v2"), 1);
    ASSERT_TRUE(storage->write({}, [](Connection& db) { return erase_record(db, {}, RecordKind::Document, "doc_1"); }));
    for (std::string const table : {"document_artifacts", "document_chunks_v2", "document_chunks_fts_v2"})
        EXPECT_EQ(count(table), 0) << table;
}

TEST_F(Documents, passages_that_come_before_their_document_get_a_stand_in)
{
    auto first = chunk("doc_1", 0, "a");
    first.source_path = "/a";
    std::vector const chunks {first, chunk("doc_1", 1, "b")};
    ASSERT_TRUE(storage->write({}, [&](Connection& db) { return insert_placeholder_artifacts(db, chunks, {}); }));
    ASSERT_TRUE(save_document_chunks_v2(*storage, chunks));
    EXPECT_EQ(stored("doc_1").title, "Document Artifact");
    EXPECT_EQ(stored("doc_1").file_path_or_url, "/a");
    EXPECT_EQ(stored("doc_1").chunk_count, 2);

    std::vector<std::string> ids(300, "unknown");
    ids.back() = "doc_1#1";
    auto const found = storage->read(
        {}, [&](Connection& db, ColumnCipher const& cipher) { return load_by_ids<DocumentChunkV2>(db, cipher, ids); });
    EXPECT_EQ(found.value(), std::vector {chunks[1]});
}
