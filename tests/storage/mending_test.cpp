#include "storage/databases/mending.h"

#include "storage/databases/care.h"
#include "storage/databases/kept_copy.h"
#include "storage/databases/vault_files.h"
#include "storage/documents/documents.h"
#include "storage/erasure/purge.h"
#include "storage/meetings/meetings.h"
#include "storage/search/chunk_search.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

namespace fs = std::filesystem;

class Mending : public testing::Test {
protected:
    fs::path const& system() const { return storage.database_path(); }
    fs::path personal() const { return vaults_folder(system()) / "personal.db"; }

    void store(std::string const& id, std::string const& text)
    {
        DocumentArtifact document = test::artifact(id, id);
        document.file_path_or_url = "/home/ann/" + id;
        std::vector<DocumentChunkV2> passages;
        for (uint32_t i = 0; i < 20; ++i)
            passages.push_back(test::chunk(id, i, text + std::string(1000, ' ') + "."));
        ASSERT_TRUE(save_document(*storage, document, passages));
    }
    int64_t found(std::string_view word)
    {
        auto const count = storage->read({}, [&](Connection& db) {
            return db.one<int64_t>("SELECT COUNT(*) FROM document_chunks_fts_v2 f JOIN document_chunks_v2 c "
                                   "ON c.rowid = f.rowid WHERE document_chunks_fts_v2 MATCH ?1",
                word);
        });
        return count.value_or(-1);
    }
    // As a failing disk does it.
    void damage(fs::path const& file, double from, double to)
    {
        auto const size = double(fs::file_size(file));
        std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
        stream.seekp(std::streamoff(size * from));
        stream << std::string(size_t(size * (to - from)), '?');
    }

    test::TemporaryStorage storage;
};

TEST_F(Mending, what_cannot_be_read_comes_from_the_copy)
{
    for (int i = 0; i < 20; ++i)
        store("before " + std::to_string(i), "ferry");
    store("diary", "compass");
    ASSERT_TRUE(create_meeting(*storage, {.id = "m", .title = "Harbour"}));
    ASSERT_TRUE(store_utterance(*storage, {.id = "u", .meeting_id = "m", .channel = "mic", .text = "Rope is dear"}));
    look_after_databases(*storage);
    store("after", "lighthouse");
    ASSERT_TRUE(storage->write({}, [&](Connection& db) -> Result<bool> {
        return erase_record(db, {}, RecordKind::Document, "diary", TRY(deletion_now(*storage, db, "Deleted")));
    }));
    storage.close();
    damage(personal(), 0.5, 0.51);
    storage.reopen();
    ASSERT_TRUE(mend_databases(*storage));
    EXPECT_EQ(found("lighthouse"), 20);
    EXPECT_EQ(found("ferry"), 400);
    EXPECT_EQ(found("compass"), 0);
    for (char const* const sql : {"SELECT COUNT(*) FROM meeting_utterances_fts WHERE text MATCH 'rope'",
             "SELECT COUNT(*) FROM meeting_notes_fts WHERE title MATCH 'harbour'"})
        EXPECT_EQ(storage->read({}, [&](Connection& db) { return db.one<int>(sql); }), 1) << sql;
    EXPECT_TRUE(fs::exists(damaged_file_of(personal())));
    EXPECT_TRUE(storage->read({}, [](Connection& db) { return last_mending(db); }).value());
    EXPECT_TRUE(mend_databases(*storage)); // it is sound now
}

TEST_F(Mending, a_database_that_does_not_open_or_is_gone_comes_back)
{
    store("plan", "ferry");
    look_after_databases(*storage);
    for (fs::path const& file : {system(), personal()}) {
        for (bool const is_gone : {false, true}) {
            storage.close();
            if (is_gone)
                fs::remove(file);
            else
                damage(file, 0, 1);
            storage.reopen();
            EXPECT_EQ(found("ferry"), 20) << file << is_gone;
        }
    }
}

TEST_F(Mending, what_was_erased_does_not_come_back)
{
    store("plan", "ferry");
    look_after_databases(*storage);
    storage.close();
    damage(personal(), 0, 1);
    storage.reopen();
    ASSERT_TRUE(gdpr_purge(*storage, {}, 0, {}, {}));
    EXPECT_FALSE(fs::exists(damaged_file_of(personal())));
    storage.close();
    damage(personal(), 0, 1);
    storage.reopen();
    EXPECT_EQ(found("ferry"), 0);
}

TEST_F(Mending, a_forbidden_page_does_not_come_back_from_a_copy_that_was_made_meanwhile)
{
    DocumentArtifact page = test::artifact("page", "News");
    page.source_kind = records::DocumentSourceKind::UiaViewport;
    page.file_path_or_url = "https://news.example/";
    page.last_accessed_ms = storage->clock().now_ms();
    ASSERT_TRUE(save_document(*storage, page, {test::chunk("page", 0, "compass")}));
    store("plan", "ferry");
    look_after_databases(*storage);
    ASSERT_TRUE(purge_unwanted(*storage, unwanted_since({page.file_path_or_url}, page.last_accessed_ms)));
    storage.close();
    damage(personal(), 0, 1);
    storage.reopen();
    EXPECT_EQ(found("ferry"), 20);
    EXPECT_EQ(found("compass"), 0);
}

TEST_F(Mending, waits_until_no_other_program_uses_the_database)
{
    for (int i = 0; i < 20; ++i)
        store("before " + std::to_string(i), "ferry");
    look_after_databases(*storage);
    storage.close();
    damage(personal(), 0.5, 0.51);
    storage.reopen();
    {
        auto const assistant = Storage::open({.database = system()}).value();
        EXPECT_EQ(mend_databases(*storage).error().code, ErrorCode::Busy);
    }
    EXPECT_TRUE(mend_databases(*storage));
    EXPECT_EQ(found("ferry"), 400);
}
