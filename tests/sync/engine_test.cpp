#include "sync/engine.h"

#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/storage.h"
#include "storage/vaults/archive_keys.h"
#include "support/documents.h"
#include "support/temporary_home.h"
#include "sync/stores/folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

namespace {

constexpr std::string_view PASSPHRASE = "seven ferries leave for Zanzibar";

struct Computer {
    Computer(std::filesystem::path const& home, std::string const& name)
        : storage(Storage::open({.database = home / name / "vembra.db"}).value())
        , engine(*storage, {.build_provider = [home](VaultId const&) -> Result<std::shared_ptr<sync::SyncProvider>> {
            return std::make_shared<sync::LocalFileSystemSyncProvider>(home / "shared");
        }})
    {
    }

    void add_document(std::string const& id, std::string const& title)
    {
        records::DocumentChunkV2 passage = test::chunk(id, 0, title);
        passage.hlc_timestamp.clear();
        EXPECT_TRUE(replace_document(*storage, test::artifact(id, title), {passage}, {}));
    }
    std::string all(std::string_view sql)
    {
        std::string found;
        EXPECT_TRUE(storage->read({}, [&](Connection& db) {
            return db.each(sql, [&](Row const& row) { found += std::string(row.text(0)) + " "; });
        }));
        return found;
    }
    std::string documents() { return all("SELECT title FROM document_artifacts ORDER BY title"); }
    // What a pass came to: "1 sent, 2 taken over", or why it failed.
    std::string sync()
    {
        auto const report = engine.sync_now({});
        return !report ? report.error().message
                       : std::to_string(report->pushed_segments) + " sent, " + std::to_string(report->pulled_segments)
                + " taken over";
    }

    std::shared_ptr<Storage> storage;
    sync::SyncEngine engine;
};

struct TwoComputers : testing::Test {
    test::TemporaryHome home;
    Computer laptop {home.path(), "laptop"};
    Computer desk {home.path(), "desk"};
};

} // namespace

TEST_F(TwoComputers, that_were_both_used_for_long_become_one_memory)
{
    laptop.add_document("doc_1", "Ferries");
    desk.add_document("doc_2", "Harbours");
    EXPECT_EQ(laptop.sync(), "Choose a passphrase first: other computers open this memory with it");
    ASSERT_TRUE(put_archive_key_under_passphrase(*laptop.storage, {}, PASSPHRASE));
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");

    EXPECT_THAT(desk.sync(), testing::HasSubstr("The passphrase chosen there joins the two"));
    EXPECT_THAT(desk.engine.state({}).unopened_devices, testing::ElementsAre(laptop.storage->hlc().device_id()));
    EXPECT_FALSE(desk.engine.join({}, "six ferries leave for Zanzibar"));
    ASSERT_TRUE(desk.engine.join({}, PASSPHRASE));
    EXPECT_TRUE(desk.engine.state({}).unopened_devices.empty());
    EXPECT_EQ(sync::count_unsent_changes(*desk.storage, {}).value(), 2);
    EXPECT_EQ(desk.sync(), "1 sent, 1 taken over");
    EXPECT_EQ(sync::count_unsent_changes(*desk.storage, {}).value(), 0);
    EXPECT_EQ(laptop.sync(), "0 sent, 1 taken over");
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->documents(), "Ferries Harbours ");
    EXPECT_EQ(sync::list_sync_peers(*laptop.storage, {})->front().device_id, desk.storage->hlc().device_id());

    // Each hears of what the other one forgets, and nobody repeats what he was told.
    ASSERT_TRUE(desk.storage->write({}, [&](Connection& db) -> Result<void> {
        TRY(erase_record(db, {}, RecordKind::Document, "doc_1", TRY(deletion_now(*desk.storage, db, "test"))));
        return {};
    }));
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(laptop.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(laptop.documents(), "Harbours ");
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->sync(), "0 sent, 0 taken over");
}
