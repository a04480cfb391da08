#include "places.h"
#include "storage/activity/sessions.h"
#include "storage/databases/care.h"
#include "storage/databases/kept_copy.h"
#include "storage/documents/documents.h"
#include "support/desktop_session.h"
#include "support/documents.h"
#include "support/program.h"
#include "support/temporary_storage.h"

#include <atomic>
#include <cstdlib>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::storage;

namespace fs = std::filesystem;

static constexpr uint32_t PASSAGES = 40;

static void store_document(Storage& storage, int number, int version = 0)
{
    std::string const id = fmt::format("doc_{}", number);
    DocumentArtifact document = test::artifact(id, fmt::format("Plan {}", number));
    document.file_path_or_url = fmt::format("/home/ann/plan {}.txt", number);
    std::vector<DocumentChunkV2> passages;
    for (uint32_t i = 0; i < PASSAGES; ++i)
        passages.push_back(
            test::chunk(id, i, fmt::format("harbour{} {} {}", number, version, std::string(1500, char('a' + i % 26)))));
    ASSERT_TRUE(save_document(storage, document, passages));
}

// What a backup tool does at night, while the program runs.
TEST(CopiedFolder, opens_with_all_that_was_there_a_day_before)
{
    constexpr int BEFORE = 30;
    constexpr int COPIES = 8;
    test::TemporaryStorage storage;
    for (int i = 0; i < BEFORE; ++i)
        store_document(*storage, i);
    look_after_databases(*storage);

    std::jthread const working([&](std::stop_token const& stop) {
        for (int i = 0; !stop.stop_requested(); ++i) {
            store_document(*storage, BEFORE + i % BEFORE, i);
            ASSERT_TRUE(save_activity_session(
                *storage, {.id = std::to_string(i % 1000), .app_name = "Editor", .window_title = "Plan"}));
        }
    });
    for (int copy = 0; copy < COPIES; ++copy) {
        fs::path const folder = storage.home() / fmt::format("copy {}", copy);
        std::string const command =
            fmt::format("cp -r '{}' '{}'", storage.database_path().parent_path().string(), folder.string());
        std::system(command.c_str()); // a log may vanish meanwhile
        auto const opened = Storage::open({.database = folder / "vembra_workstream.db"});
        ASSERT_TRUE(opened) << opened.error().message;
        int missing = 0;
        std::string trouble;
        for (int i = 0; i < BEFORE; ++i) {
            std::string const word = fmt::format("harbour{}", i);
            auto const found = (*opened)->read({}, [&](Connection& db) {
                return db.one<int64_t>("SELECT COUNT(*) FROM document_chunks_fts_v2 f JOIN document_chunks_v2 c "
                                       "ON c.rowid = f.rowid WHERE document_chunks_fts_v2 MATCH ?1",
                    word);
            });
            if (!found)
                trouble = found.error().message;
            missing += !found || *found != PASSAGES;
        }
        EXPECT_EQ(missing, 0) << "copy " << copy << ": " << trouble;
        fs::remove_all(folder);
    }
}

// Who only ever adds documents on the command line has no program that runs long enough to copy anything.
TEST(CopiedFolder, programs_that_end_soon_leave_a_copy_too)
{
    test::TemporaryHome const home;
    fs::path const database = home.path() / "data" / "vembra_workstream.db";
    std::string const stored = test::output_of(fmt::format(
        "VEMBRA_DB_PATH={} {}/remember {}/README.md", database.string(), VEMBRA_BIN_DIR, VEMBRA_SOURCE_DIR));
    ASSERT_TRUE(stored.ends_with("exit 0")) << stored;
    fs::path const personal = database.parent_path() / "vaults" / "personal.db";
    ASSERT_TRUE(test::wait_until([&] { return fs::exists(kept_copy_of(personal)); }));
    fs::resize_file(personal, 8192); // the disk lost the rest
    auto const storage = Storage::open({.database = database});
    ASSERT_TRUE(storage) << storage.error().message;
    EXPECT_EQ(
        (*storage)->read({}, [](Connection& db) { return db.one<int>("SELECT COUNT(*) FROM document_artifacts"); }), 1);
}
