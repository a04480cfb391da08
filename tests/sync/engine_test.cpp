#include "sync/engine.h"

#include "graph/entities.h"
#include "ingestor/passage_vectors.h"
#include "net/http_client.h"
#include "platform/files.h"
#include "protocol/vbz.h"
#include "records/record.h"
#include "storage/activity/project_intelligence.h"
#include "storage/activity/sessions.h"
#include "storage/databases/care.h"
#include "storage/documents/documents.h"
#include "storage/erasure/purge.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/search/vector_search.h"
#include "storage/storage.h"
#include "storage/sync/future_stamps.h"
#include "storage/vaults/archive_keys.h"
#include "support/documents.h"
#include "support/embedding_model.h"
#include "support/one_of_each.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"
#include "sync/merge_changes.h"
#include "sync/outbound.h"
#include "sync/stores/folder.h"
#include "sync/stores/segment_names.h"
#include "vector/local_embedding_engine.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <new>

using namespace vembra;
using namespace vembra::storage;
namespace fs = std::filesystem;

namespace {

constexpr std::string_view PASSPHRASE = "seven ferries leave for Zanzibar";

// Notes what it is asked for.
struct Folder : vembra::sync::LocalFileSystemSyncProvider {
    using LocalFileSystemSyncProvider::LocalFileSystemSyncProvider;
    Result<std::vector<std::string>> list_devices(std::string_view vault) override
    {
        asked += "devices ";
        if (std::exchange(throws, false))
            throw std::bad_alloc();
        return LocalFileSystemSyncProvider::list_devices(vault);
    }
    Result<std::vector<vembra::sync::RemoteSegment>> list_segments(
        std::string_view vault, std::string_view device) override
    {
        asked += "files ";
        return LocalFileSystemSyncProvider::list_segments(vault, device);
    }
    Result<void> upload_segment(
        std::string_view vault, std::string_view device, std::string_view name, ByteView bytes) override
    {
        asked += "upload ";
        return LocalFileSystemSyncProvider::upload_segment(vault, device, name, bytes);
    }
    Result<Bytes> download_segment(std::string_view vault, std::string_view device, std::string_view name) override
    {
        asked += "download ";
        return LocalFileSystemSyncProvider::download_segment(vault, device, name);
    }
    std::string asked;
    bool throws = false;
};

struct Computer {
    Computer(std::filesystem::path const& home, std::string const& name, Clock const& clock)
        : folder(std::make_shared<Folder>(home / "shared"))
        , storage(Storage::open({.database = home / name / "vembra.db", .clock = &clock}).value())
        , engine(*storage,
              {.build_provider = [this](VaultId const&) -> Result<std::shared_ptr<vembra::sync::SyncProvider>> {
                  return folder;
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
    void erase(RecordKind kind, std::string const& id)
    {
        EXPECT_TRUE(storage->write({}, [&](Connection& db) -> Result<void> {
            TRY(erase_record(db, {}, kind, id, TRY(deletion_now(*storage, db, "test"))));
            return {};
        }));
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

    std::shared_ptr<Folder> folder;
    std::shared_ptr<Storage> storage;
    vembra::sync::SyncEngine engine;
};

struct TwoComputers : testing::Test {
    void join()
    {
        ASSERT_TRUE(put_archive_key_under_passphrase(*laptop.storage, {}, PASSPHRASE));
        ASSERT_EQ(laptop.sync(), "1 sent, 0 taken over");
        ASSERT_TRUE(desk.engine.join({}, PASSPHRASE));
        ASSERT_EQ(desk.sync(), "0 sent, 1 taken over");
    }
    // What lies in the store.
    std::vector<fs::path> files(std::string_view extension = ".vbz")
    {
        std::vector<fs::path> found;
        for (auto const& entry : fs::recursive_directory_iterator(home.path() / "shared")) {
            if (entry.path().extension() == extension)
                found.push_back(entry.path());
        }
        std::ranges::sort(found);
        return found;
    }
    // A document tells that a place lies near the isle.
    void relate(Computer& computer, std::string const& from, std::string const& document)
    {
        std::vector<records::KgEntity> things;
        for (std::string const& id : {from, std::string("isle")})
            things.push_back({.entity_id = id,
                .canonical_name = id,
                .entity_type = "Place",
                .created_at_ms = clock.ms,
                .updated_at_ms = clock.ms});
        ASSERT_TRUE(graph::write_graph(*computer.storage, {}, things,
            {{.relation_id = from,
                .source_id = from,
                .target_id = "isle",
                .relation_type = "NEAR",
                .origin_artifact_id = document}}));
    }
    static std::string content(fs::path const& path)
    {
        auto const bytes = platform::read_file(path).value().value();
        return std::string(text_of(bytes));
    }

    test::TemporaryHome home;
    test::StoppedClock clock {now_ms()};
    Computer laptop {home.path(), "laptop", clock};
    Computer desk {home.path(), "desk", clock};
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
    EXPECT_EQ(vembra::sync::count_unsent_changes(*desk.storage, {}).value(), 2);
    EXPECT_EQ(desk.sync(), "1 sent, 1 taken over");
    EXPECT_EQ(vembra::sync::count_unsent_changes(*desk.storage, {}).value(), 0);
    EXPECT_EQ(laptop.sync(), "0 sent, 1 taken over");
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->documents(), "Ferries Harbours ");
    EXPECT_EQ(vembra::sync::list_sync_peers(*laptop.storage, {})->front().device_id, desk.storage->hlc().device_id());

    // Each hears of what the other one forgets, and nobody repeats what he was told.
    desk.erase(RecordKind::Document, "doc_1");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(laptop.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(laptop.documents(), "Harbours ");
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->sync(), "0 sent, 0 taken over");

    // Where there is nothing new, nothing is written, and the other computer's files are listed once.
    laptop.folder->asked.clear();
    EXPECT_EQ(laptop.sync(), "0 sent, 0 taken over");
    EXPECT_EQ(laptop.folder->asked, "devices files ");
}

TEST_F(TwoComputers, have_a_store_whose_owner_learns_nothing_and_changes_nothing)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    fs::path const first = files().front();
    fs::path const folder = first.parent_path();
    for (fs::path const& path : files(".vbzkey"))
        EXPECT_THAT(content(path), testing::Not(testing::HasSubstr(PASSPHRASE)));
    EXPECT_THAT(content(first), testing::Not(testing::AnyOf(testing::HasSubstr("Ferries"), testing::HasSubstr("ann"))));

    // What was forgotten doesn't come back with an old file, under whatever name.
    laptop.erase(RecordKind::Document, "doc_1");
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    std::string const stamp = protocol::format_hlc(uint64_t(clock.ms), 0, "0a0a0a0a");
    fs::copy_file(first, folder / vembra::sync::new_segment_file_name(stamp, 7).value());
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(desk.documents(), "");

    // Files in the place of another computer's, cut off, changed or foreign ones are put aside. The others are read.
    laptop.add_document("doc_2", "Harbours");
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
    fs::create_directories(folder.parent_path() / "dev_000000000000");
    fs::copy_file(first, folder.parent_path() / "dev_000000000000" / first.filename());
    std::string const whole = content(first);
    int number = 10;
    for (std::string const& damaged : {whole.substr(0, whole.size() / 2),
             whole.substr(0, 100) + char(whole[100] ^ 1) + whole.substr(101), std::string("no archive"), std::string()})
        ASSERT_TRUE(platform::replace_file(
            folder / vembra::sync::new_segment_file_name(stamp, uint64_t(++number)).value(), bytes_of(damaged)));
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(desk.documents(), "Harbours ");
    desk.folder->asked.clear();
    EXPECT_EQ(desk.sync(), "0 sent, 0 taken over");
    EXPECT_EQ(desk.folder->asked, "devices files files ") << "what is put aside isn't fetched each time";
}

TEST_F(TwoComputers, send_again_what_the_store_has_lost)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    int computers = 0;
    for (bool const is_cut_off : {true, false}) {
        for (fs::path const& path : files()) {
            std::string damaged = content(path);
            is_cut_off ? damaged.resize(10) : void(damaged[100] ^= 1);
            ASSERT_TRUE(platform::replace_file(path, bytes_of(damaged)));
        }
        clock.ms += DAY_MS;
        EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
        EXPECT_EQ(files().size(), 1U);
        Computer another {home.path(), fmt::format("another {}", ++computers), clock};
        ASSERT_TRUE(another.engine.join({}, PASSPHRASE));
        EXPECT_EQ(another.sync(), "0 sent, 1 taken over");
        EXPECT_EQ(another.documents(), "Ferries ");
    }
}

TEST_F(TwoComputers, tell_a_new_one_what_an_absent_one_wrote)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    desk.add_document("doc_2", "Harbours");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    fs::remove_all(home.path() / "shared/personal/devices" / laptop.storage->hlc().device_id());
    clock.ms += DAY_MS;
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    Computer tablet {home.path(), "tablet", clock};
    ASSERT_TRUE(tablet.engine.join({}, PASSPHRASE));
    EXPECT_THAT(tablet.sync(), testing::HasSubstr("1 taken over"));
    EXPECT_EQ(tablet.documents(), "Ferries Harbours ");
    EXPECT_GT(vembra::sync::list_sync_peers(*desk.storage, {})->front().last_synced_at_ms, 0);
}

TEST_F(TwoComputers, begin_another_pass_after_one_that_ran_out_of_memory)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    laptop.folder->throws = true;
    EXPECT_THAT(laptop.sync(), testing::HasSubstr("Synchronising failed"));
    EXPECT_EQ(laptop.sync(), "0 sent, 0 taken over");
}

TEST_F(TwoComputers, wait_for_a_document_whose_passages_came_first)
{
    records::VbzPayload late;
    late.document_chunks = {test::chunk("doc_1", 0, "Ferries")};
    ASSERT_TRUE(vembra::sync::merge_changes(*desk.storage, {}, late));
    desk.storage.reset();
    auto const again = Storage::open({.database = home.path() / "desk/vembra.db", .clock = &clock}).value();
    auto const stamp = again->read({}, [](Connection& db) {
        return db.first<std::string>("SELECT hlc_timestamp FROM document_artifacts WHERE artifact_id = 'doc_1'");
    });
    EXPECT_EQ(stamp->value(), "") << "it would take the document's place on all computers";
}

TEST_F(TwoComputers, read_a_file_that_was_damaged_for_long_once_it_is_whole)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    laptop.add_document("doc_2", "Harbours");
    ASSERT_EQ(laptop.sync(), "1 sent, 0 taken over");
    fs::path const last = files().back();
    std::string const whole = content(last);
    fs::resize_file(last, whole.size() / 2);
    for (int i = 0; i < 6; ++i, clock.ms += HOUR_MS)
        EXPECT_EQ(desk.sync(), "0 sent, 0 taken over");
    ASSERT_TRUE(platform::replace_file(last, bytes_of(whole)));
    clock.ms += DAY_MS;
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(desk.documents(), "Ferries Harbours ");
}

TEST_F(TwoComputers, open_with_the_new_passphrase_alone_once_one_has_changed_it)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    constexpr std::string_view CHANGED = "eight ferries leave for Zanzibar";
    std::string const former = content(files(".vbzkey").front());
    ASSERT_TRUE(put_archive_key_under_passphrase(*laptop.storage, {}, CHANGED));
    EXPECT_EQ(laptop.sync(), "0 sent, 0 taken over");
    // One that was away then has to leave its file once more, and the store's owner has kept the other's.
    std::string const devices = home.path() / "shared/personal/devices/";
    fs::remove(devices + desk.storage->hlc().device_id() + "/memory.vbzkey");
    ASSERT_TRUE(
        platform::replace_file(devices + laptop.storage->hlc().device_id() + "/memory.vbzkey", bytes_of(former)));
    clock.ms += DAY_MS;
    EXPECT_EQ(laptop.sync(), "0 sent, 0 taken over");
    EXPECT_EQ(desk.sync(), "0 sent, 0 taken over");
    for (fs::path const& path : files(".vbzkey"))
        EXPECT_NE(content(path), former);
    EXPECT_EQ(records::serialize(*sealed_archive_key(*desk.storage, {}).value()), content(files(".vbzkey").front()));

    ASSERT_TRUE(platform::replace_file(files(".vbzkey").front(), bytes_of(former)));
    Computer tablet {home.path(), "tablet", clock};
    EXPECT_FALSE(tablet.engine.join({}, PASSPHRASE));
    EXPECT_TRUE(tablet.engine.join({}, CHANGED));
}

TEST_F(TwoComputers, never_take_a_disk_that_is_not_connected_for_an_empty_one)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    fs::path const place = home.path() / "shared";
    fs::rename(place, home.path() / "unplugged");
    laptop.add_document("doc_2", "Harbours");
    for (bool const is_folder_left : {false, true}) { // where it was mounted
        if (is_folder_left)
            fs::create_directories(place);
        EXPECT_THAT(laptop.sync(), testing::HasSubstr("connect it"));
        EXPECT_TRUE(!fs::exists(place) || fs::is_empty(place));
    }
    fs::remove(place);
    fs::rename(home.path() / "unplugged", place);
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");

    // Who chooses an emptied place again means it.
    fs::remove_all(place);
    EXPECT_THAT(laptop.sync(), testing::HasSubstr("connect it"));
    laptop.engine.replace_provider({}, std::make_shared<Folder>(place));
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
    Computer tablet {home.path(), "tablet", clock};
    ASSERT_TRUE(tablet.engine.join({}, PASSPHRASE));
    tablet.sync();
    EXPECT_EQ(tablet.documents(), "Ferries Harbours ");
}

TEST_F(TwoComputers, forget_a_project_with_what_one_of_them_tells_only_later)
{
    auto const add = [&](Computer& computer, std::string const& id, std::string const& project) {
        DocumentArtifact document = test::artifact(id, id);
        document.project_name = project;
        document.hlc_timestamp.clear();
        ASSERT_TRUE(save_document(*computer.storage, document, {}));
        ASSERT_TRUE(save_activity_session(*computer.storage,
            {.id = "s_" + id,
                .window_title = id,
                .project_name = project,
                .start_time = clock.ms,
                .end_time = clock.ms}));
    };
    add(laptop, "lamp", "Museum");
    join();
    DocumentArtifact licence = test::artifact("licence", "licence"); // both have this file
    licence.hlc_timestamp.clear();
    licence.project_name = "Harbour";
    ASSERT_TRUE(save_document(*laptop.storage, licence, {}));
    clock.ms += DAY_MS;
    licence.project_name = "Museum";
    ASSERT_TRUE(save_document(*desk.storage, licence, {}));
    add(desk, "lens", "museum"); // and it is off for weeks
    add(desk, "ferry", "Harbour");
    clock.ms += DAY_MS;
    ASSERT_TRUE(gdpr_purge(*laptop.storage, {}, std::nullopt, "Museum", ""));
    laptop.sync();
    clock.ms += 20 * DAY_MS;
    add(desk, "visitor", "Museum"); // its owner goes on with it
    for (Computer* computer : {&desk, &laptop, &desk, &laptop})
        EXPECT_THAT(computer->sync(), testing::HasSubstr("taken over"));
    for (Computer* computer : {&desk, &laptop}) {
        EXPECT_EQ(computer->documents(), "ferry licence visitor ");
        EXPECT_EQ(
            computer->all("SELECT project_name FROM document_artifacts ORDER BY title"), "Harbour Harbour Museum ");
        EXPECT_EQ(computer->all("SELECT id FROM activity_sessions ORDER BY id"), "s_ferry s_visitor ");
    }
    EXPECT_EQ(laptop.sync() + desk.sync(), "0 sent, 0 taken over0 sent, 0 taken over");

    // While a clock was a year ahead, another one is forgotten. Nothing goes that is written after that.
    clock.ms += 365 * DAY_MS;
    ASSERT_TRUE(gdpr_purge(*laptop.storage, {}, std::nullopt, "Castle", ""));
    clock.ms -= 364 * DAY_MS;
    ASSERT_TRUE(storage::sync::bring_back_future_stamps(*laptop.storage, true));
    add(desk, "tower", "Castle");
    for (int round = 0; round < 3; ++round) {
        desk.sync();
        laptop.sync();
        ASSERT_TRUE(storage::sync::bring_back_future_stamps(*laptop.storage, true));
    }
    for (Computer* computer : {&desk, &laptop})
        EXPECT_EQ(computer->documents(), "ferry licence tower visitor ");
}

TEST_F(TwoComputers, take_out_of_the_store_what_was_erased)
{
    for (int i = 0; i < 3; ++i)
        laptop.add_document(fmt::format("doc_{}", i), fmt::format("Ferry {}", i));
    join();
    desk.add_document("doc_4", "Gulls");
    desk.add_document("doc_5", "Piers");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(laptop.sync(), "0 sent, 1 taken over");
    laptop.erase(RecordKind::Document, "doc_1");
    laptop.erase(RecordKind::Document, "doc_4");
    auto const stored = [&] {
        std::string titles;
        for (fs::path const& path : files()) {
            auto const key = std::move(archive_keys(*laptop.storage, {}).value().front());
            auto const payload = protocol::vbz::decode_bundle(bytes_of(content(path)), key).value();
            for (auto const& document : payload.document_artifacts)
                titles += document.title + " ";
        }
        return titles;
    };
    EXPECT_THAT(stored(), testing::AllOf(testing::HasSubstr("Ferry 1"), testing::HasSubstr("Gulls")));
    // The desk is off. In the end the laptop takes care of its files, too.
    for (int day = 0; day < 46; ++day) {
        clock.ms += DAY_MS;
        laptop.sync();
    }
    EXPECT_THAT(stored(),
        testing::AllOf(testing::HasSubstr("Ferry 0"), testing::HasSubstr("Ferry 2"), testing::HasSubstr("Piers"),
            testing::Not(testing::HasSubstr("Ferry 1")), testing::Not(testing::HasSubstr("Gulls"))));
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(desk.documents(), "Ferry 0 Ferry 2 Piers ");
    EXPECT_EQ(desk.sync(), "0 sent, 0 taken over");

    // A disk may change bytes long after they were written.
    std::string damaged = content(files().front());
    damaged[100] ^= 1;
    ASSERT_TRUE(platform::replace_file(files().front(), bytes_of(damaged)));
    for (int day = 0; day < 15; ++day) {
        clock.ms += DAY_MS;
        laptop.sync();
        desk.sync();
    }
    EXPECT_THAT(stored(), testing::AllOf(testing::HasSubstr("Ferry 0"), testing::HasSubstr("Piers")));
}

TEST_F(TwoComputers, get_back_what_a_mended_database_lacks)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    fs::path const vaults = home.path() / "desk/vembra.vaults";
    desk.add_document("doc_2", "Gulls");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    desk.storage.reset();
    fs::copy(vaults, home.path() / "copy", fs::copy_options::recursive);
    {
        Computer later {home.path(), "desk", clock};
        later.add_document("doc_3", "Harbours");
        laptop.add_document("doc_4", "Piers");
        EXPECT_EQ(laptop.sync(), "1 sent, 1 taken over");
        EXPECT_EQ(later.sync(), "1 sent, 1 taken over");
    }
    fs::remove_all(vaults);
    fs::rename(home.path() / "copy", vaults);
    Computer mended {home.path(), "desk", clock};
    EXPECT_EQ(mended.documents(), "Ferries Gulls ");
    mended.sync();
    EXPECT_EQ(mended.documents(), "Ferries Gulls Harbours Piers ");
    EXPECT_EQ(mended.sync(), "0 sent, 0 taken over");
}

TEST_F(TwoComputers, agree_which_document_a_relation_comes_from)
{
    for (std::string const& id : {std::string("doc_1"), std::string("doc_2")})
        laptop.add_document(id, id);
    join();
    // The desk forgets both. The laptop stores one again before it hears of that, and has read both anew.
    clock.ms += MINUTE_MS;
    desk.erase(RecordKind::Document, "doc_1");
    desk.erase(RecordKind::Document, "doc_2");
    clock.ms += MINUTE_MS;
    laptop.add_document("doc_1", "doc_1");
    relate(laptop, "pier", "doc_1");
    relate(laptop, "quay", "doc_2");
    for (Computer* computer : {&desk, &laptop, &desk, &laptop, &desk})
        computer->sync();
    Computer tablet {home.path(), "tablet", clock};
    ASSERT_TRUE(tablet.engine.join({}, PASSPHRASE));
    tablet.sync();
    for (Computer* computer : {&laptop, &desk, &tablet})
        EXPECT_EQ(computer->all("SELECT relation_id || ':' || COALESCE(origin_artifact_id, 'none') FROM kg_relations "
                                "ORDER BY relation_id"),
            "pier:doc_1 quay:none ");
}

TEST_F(TwoComputers, forget_a_relation_with_the_document_that_told_it_last)
{
    for (std::string const& id : {std::string("doc_1"), std::string("doc_2")})
        laptop.add_document(id, id);
    for (std::string const& place : {std::string("pier"), std::string("quay"), std::string("dune")})
        relate(laptop, place, "doc_1");
    join();
    // The laptop is off until the other document has gone. It reads of neither relation that it was told again.
    clock.ms += MINUTE_MS;
    relate(desk, "pier", "doc_2");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    relate(desk, "quay", "doc_2");
    clock.ms += MINUTE_MS;
    desk.erase(RecordKind::Document, "doc_2");
    clock.ms += DAY_MS;
    for (Computer* computer : {&desk, &laptop, &desk})
        computer->sync();
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->all("SELECT relation_id FROM kg_relations"), "dune ");

    // Earlier versions of the program tell the document's deletion alone.
    records::KgRelation again {.relation_id = "dune",
        .source_id = "dune",
        .target_id = "isle",
        .relation_type = "NEAR",
        .origin_artifact_id = "doc_3",
        .hlc_timestamp = protocol::format_hlc(uint64_t(clock.ms), 0, "0a0a0a0a")};
    records::SyncTombstoneRecord const deletion {.vault_id = "personal",
        .hlc_timestamp = protocol::format_hlc(uint64_t(clock.ms), 1, "0a0a0a0a"),
        .entity_type = "documentArtifact",
        .entity_id = "doc_3"};
    records::VbzPayload told;
    told.tombstones = {deletion};
    told.kg_relations = {again};
    ASSERT_TRUE(vembra::sync::merge_changes(*desk.storage, {}, told));
    EXPECT_EQ(desk.all("SELECT relation_id FROM kg_relations"), "") << "who read it in time has forgotten it, too";
    told = {};
    again.origin_artifact_id.reset();
    again.hlc_timestamp = protocol::format_hlc(uint64_t(clock.ms - 1), 0, "0a0a0a0a");
    told.kg_relations = {again};
    ASSERT_TRUE(vembra::sync::merge_changes(*desk.storage, {}, told));
    EXPECT_EQ(desk.all("SELECT relation_id FROM kg_relations"), "") << "an old file came late";
}

TEST_F(TwoComputers, keep_a_thing_that_one_deleted_and_the_other_related_since)
{
    auto const thing = [&](std::string const& id) {
        return records::KgEntity {.entity_id = id,
            .canonical_name = id,
            .entity_type = "Place",
            .created_at_ms = clock.ms,
            .updated_at_ms = clock.ms};
    };
    auto const relation = [](std::string const& from, std::string const& to) {
        return records::KgRelation {
            .relation_id = from + "-" + to, .source_id = from, .target_id = to, .relation_type = "NEAR"};
    };
    ASSERT_TRUE(graph::write_graph(
        *laptop.storage, {}, {thing("pier"), thing("ferry"), thing("isle")}, {relation("pier", "ferry")}));
    join();
    clock.ms += MINUTE_MS;
    laptop.erase(RecordKind::KgEntity, "pier");
    clock.ms += MINUTE_MS;
    ASSERT_TRUE(graph::write_graph(*desk.storage, {}, {}, {relation("pier", "isle")}));
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    for (Computer* computer : {&laptop, &desk, &laptop})
        computer->sync();
    // Who joins once the thing was written again reads the same files in another order.
    ASSERT_TRUE(graph::write_graph(*laptop.storage, {}, {thing("pier")}, {}));
    for (Computer* computer : {&laptop, &desk})
        computer->sync();
    Computer tablet {home.path(), "tablet", clock};
    ASSERT_TRUE(tablet.engine.join({}, PASSPHRASE));
    tablet.sync();
    for (Computer* computer : {&laptop, &desk, &tablet}) {
        EXPECT_EQ(computer->all("SELECT entity_id FROM kg_entities ORDER BY entity_id"), "ferry isle pier ");
        EXPECT_EQ(computer->all("SELECT relation_id FROM kg_relations ORDER BY relation_id"), "pier-isle ");
    }
}

TEST_F(TwoComputers, keep_things_whose_relations_are_still_on_their_way_while_one_forgets)
{
    laptop.add_document("doc_1", "Ferries");
    laptop.add_document("doc_2", "Harbours");
    relate(laptop, "pier", "doc_1");
    // A large memory comes in several files, and the things lie in an earlier one than what relates them.
    auto first = vembra::sync::read_outbound_changes(*laptop.storage, {}, "dev_laptop", SIZE_MAX).value();
    first.payload.kg_relations.clear();
    ASSERT_TRUE(vembra::sync::merge_changes(*desk.storage, {}, first.payload));
    clock.ms += MINUTE_MS;
    ASSERT_TRUE(forget_record(*desk.storage, {}, RecordKind::Document, "doc_2"));
    ASSERT_TRUE(put_archive_key_under_passphrase(*laptop.storage, {}, PASSPHRASE));
    laptop.sync();
    ASSERT_TRUE(desk.engine.join({}, PASSPHRASE));
    for (Computer* computer : {&desk, &laptop, &desk})
        computer->sync();
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->all("SELECT relation_id FROM kg_relations"), "pier ");
}

TEST_F(TwoComputers, share_what_one_wrote_while_its_clock_was_years_ahead)
{
    laptop.add_document("doc_1", "Ferries");
    laptop.add_document("doc_2", "Piers");
    join();
    test::StoppedClock fast {clock.ms + 4 * 365 * DAY_MS};
    auto const thing = [](std::string const& summary, int64_t time) {
        return records::KgEntity {.entity_id = "pier",
            .canonical_name = "Pier",
            .entity_type = "Place",
            .summary = summary,
            .created_at_ms = time,
            .updated_at_ms = time};
    };
    laptop.storage.reset();
    {
        Computer ahead {home.path(), "laptop", fast};
        ahead.add_document("doc_3", "Harbours");
        ahead.add_document("doc_4", "Gulls");
        ASSERT_TRUE(graph::write_graph(*ahead.storage, {}, {thing("of wood", fast.ms)}, {}));
        fast.ms += 1;
        ahead.erase(RecordKind::Document, "doc_1");
        ahead.erase(RecordKind::Document, "doc_3");
        ahead.add_document("doc_3", "Harbours again");
        EXPECT_EQ(ahead.sync(), "1 sent, 0 taken over");
        EXPECT_THAT(desk.sync(), testing::HasSubstr("was ahead"));
        EXPECT_EQ(desk.documents(), "Ferries Piers ");
        // The store has a copy that seems to be of today.
        std::string const stamp = protocol::format_hlc(uint64_t(clock.ms), 0, "0a0a0a0a");
        fs::copy_file(
            files().back(), files().back().parent_path() / vembra::sync::new_segment_file_name(stamp, 7).value());
        fast.ms += DAY_MS;
        EXPECT_THAT(ahead.sync(), testing::HasSubstr("1 taken over"));

        // The clock is set right while the program runs.
        fast.ms = clock.ms += HOUR_MS;
        EXPECT_EQ(ahead.sync(), "1 sent, 1 taken over") << "its own file of before may have something newer now";
    }
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(desk.documents(), "Gulls Harbours again Piers ");

    // What is changed from now on is newer, on both.
    clock.ms += MINUTE_MS;
    ASSERT_TRUE(graph::write_graph(*desk.storage, {}, {thing("of stone", clock.ms)}, {}));
    desk.erase(RecordKind::Document, "doc_4");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    Computer again {home.path(), "laptop", clock};
    EXPECT_EQ(again.sync(), "0 sent, 1 taken over");
    for (Computer* computer : {&again, &desk}) {
        EXPECT_EQ(computer->documents(), "Harbours again Piers ");
        EXPECT_EQ(computer->all("SELECT updated_at_ms FROM kg_entities"), std::to_string(clock.ms) + " ");
    }
    // Nothing of then comes back when its time has come.
    clock.ms = fast.ms = clock.ms + 5 * 365 * DAY_MS;
    for (Computer* computer : {&again, &desk, &again})
        computer->sync();
    EXPECT_EQ(again.documents(), "Harbours again Piers ");
}

TEST_F(TwoComputers, need_no_file_that_comes_late_and_cut_off_from_when_a_clock_was_ahead)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    std::string const stamp = protocol::format_hlc(uint64_t(clock.ms + 4 * 365 * DAY_MS), 0, "0a0a0a0a");
    std::string const name = vembra::sync::new_segment_file_name(stamp, 9).value();
    ASSERT_TRUE(platform::replace_file(files().front().parent_path() / name, bytes_of("VB")));
    clock.ms += DAY_MS;
    EXPECT_THAT(desk.sync(), testing::HasSubstr("was ahead"));
    EXPECT_EQ(laptop.sync(), "0 sent, 0 taken over");
    EXPECT_EQ(desk.sync(), "0 sent, 0 taken over");
}

TEST_F(TwoComputers, come_back_together_from_a_network_that_gave_a_wrong_time)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    clock.ms += 4 * 365 * DAY_MS;
    laptop.add_document("doc_2", "Gulls");
    desk.add_document("doc_3", "Harbours");
    for (Computer* computer : {&laptop, &desk, &laptop})
        computer->sync();
    clock.ms -= 4 * 365 * DAY_MS - HOUR_MS;
    desk.erase(RecordKind::Document, "doc_2");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    EXPECT_THAT(laptop.sync(), testing::HasSubstr("was ahead")); // each takes the other for a witness
    for (Computer* computer : {&laptop, &desk})
        EXPECT_TRUE(storage::sync::bring_back_future_stamps(*computer->storage, true));
    for (Computer* computer : {&laptop, &desk, &laptop, &desk})
        computer->sync();
    laptop.erase(RecordKind::Document, "doc_1");
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    for (Computer* computer : {&laptop, &desk})
        EXPECT_EQ(computer->documents(), "Harbours ");
}

TEST_F(TwoComputers, lose_a_deleted_meeting_that_came_back_while_a_clock_was_wrong)
{
    ASSERT_TRUE(create_meeting(*laptop.storage,
        {.id = "mtg_1", .vault_id = "personal", .title = "Ferries", .started_at_ms = 1, .capture_mode = "mic_only"}));
    join();
    ASSERT_EQ(desk.all("SELECT id FROM meetings"), "mtg_1 ");
    ASSERT_TRUE(desk.storage->write({}, [&](Connection& db) -> Result<void> {
        return write_tombstone(db, {}, "meeting", "mtg_1", TRY(deletion_now(*desk.storage, db, "test")));
    }));
    // Once the clock is right again all files are read anew.
    fs::path const file = files().front();
    std::string const stamp = protocol::format_hlc(uint64_t(clock.ms), 0, "0a0a0a0a");
    fs::copy_file(file, file.parent_path() / vembra::sync::new_segment_file_name(stamp, 7).value());
    EXPECT_EQ(desk.sync(), "1 sent, 1 taken over");
    EXPECT_EQ(desk.all("SELECT id FROM meetings"), "");
}

TEST_F(TwoComputers, leave_no_trace_of_what_one_of_them_forgot)
{
    test::store_one_of_each(*laptop.storage, {}, {"old", "heron", "Birds", 1000});
    test::store_one_of_each(*laptop.storage, {}, {"new", "quagga", "Extinct", 2000});
    ASSERT_TRUE(laptop.storage->write({}, [](Connection& db) -> Result<void> {
        for (std::string_view const table : {"document_artifacts", "document_chunks_v2"})
            TRY(db.run(fmt::format("UPDATE {} SET hlc_timestamp = ?1", table), TRY(db.stamp())));
        return {};
    }));
    join();
    // The desk finds out more for itself.
    for (std::string const project : {"Birds", "Extinct"})
        ASSERT_TRUE(store_project_intelligence(*desk.storage, {},
            {.project_id = "i_" + project,
                .project_name = project,
                .executive_summary = project == "Birds" ? "heron" : "quagga",
                .updated_at_ms = 2000}));
    note_audit_event(*desk.storage, {}, "KG_ENTITY_UPSERT", "From document 'quaggadocumentartifacts' (id: doc_new)");
    ASSERT_FALSE(test::texts_in_vault(*desk.storage, {}, "quagga").empty());

    ASSERT_TRUE(gdpr_purge(*laptop.storage, {}, std::nullopt, "extinct", ""));
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_THAT(test::texts_in_vault(*desk.storage, {}, "quagga"), testing::IsEmpty());
    EXPECT_THAT(test::texts_in_vault(*desk.storage, {}, "Extinct"), testing::IsEmpty());
    EXPECT_EQ(desk.all("SELECT project_name FROM project_intelligence"), "Birds ");

    // The index still knows the words until it is cleaned up with the next copy.
    constexpr std::string_view WORDS =
        "SELECT COUNT(*) FROM document_chunks_fts_v2_data WHERE instr(block, CAST('quagga' AS BLOB)) > 0";
    EXPECT_NE(desk.all(WORDS), "0 ");
    look_after_databases(*desk.storage);
    EXPECT_EQ(desk.all(WORDS), "0 ");
}

TEST_F(TwoComputers, whose_clocks_were_ahead_one_after_the_other_go_on_from_the_right_time)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    laptop.storage.reset();
    desk.storage.reset();
    test::StoppedClock at_laptop {clock.ms + 4 * 365 * DAY_MS};
    test::StoppedClock at_desk {at_laptop.ms + HOUR_MS};
    Computer first {home.path(), "laptop", at_laptop};
    Computer second {home.path(), "desk", at_desk};
    first.add_document("doc_2", "Gulls");
    EXPECT_EQ(first.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(second.sync(), "0 sent, 1 taken over");
    second.add_document("doc_3", "Harbours");
    at_laptop.ms = clock.ms += HOUR_MS;
    EXPECT_THAT(first.sync(), testing::StartsWith("1 sent"));
    EXPECT_EQ(second.sync(), "1 sent, 1 taken over");
    at_desk.ms = clock.ms.load();
    EXPECT_THAT(second.sync(), testing::StartsWith("1 sent")) << "the laptop is no witness any more";
    EXPECT_EQ(first.sync(), "0 sent, 1 taken over");
    for (Computer* computer : {&first, &second})
        EXPECT_EQ(computer->documents(), "Ferries Gulls Harbours ");
}

TEST_F(TwoComputers, neither_lose_nor_get_back_anything_by_old_files_read_while_a_clock_is_wrong)
{
    laptop.add_document("doc_1", "Ferries");
    join();
    desk.add_document("doc_2", "Gulls");
    EXPECT_EQ(desk.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(laptop.sync(), "0 sent, 1 taken over");
    auto const read_old_file = [&](std::string const& id, std::string const& title, int64_t time) {
        records::VbzPayload told;
        told.document_artifacts = {test::artifact(id, title)};
        told.document_artifacts.front().hlc_timestamp =
            protocol::format_hlc(uint64_t(time), 0, desk.storage->hlc().node());
        ASSERT_TRUE(vembra::sync::merge_changes(*laptop.storage, {}, told));
    };
    int64_t const before = clock.ms;
    clock.ms += 4 * 365 * DAY_MS;
    laptop.erase(RecordKind::Document, "doc_2");
    read_old_file("doc_1", "Piers", clock.ms); // of when the desk's clock was ahead, too
    clock.ms = before + HOUR_MS;
    read_old_file("doc_2", "Gulls", before);
    EXPECT_EQ(laptop.documents(), "Gulls Piers ");
    laptop.sync();
    EXPECT_EQ(laptop.documents(), "Ferries ");
}

TEST_F(TwoComputers, keep_few_files_however_often_they_meet)
{
    laptop.add_document("doc_0", "Ferries");
    join();
    for (int i = 1; i < 40; ++i) {
        laptop.add_document(fmt::format("doc_{}", i), "Ferries");
        EXPECT_THAT(laptop.sync(), testing::HasSubstr("1 sent"));
    }
    EXPECT_LE(files().size(), 15U);
    EXPECT_THAT(desk.sync(), testing::StartsWith("0 sent"));
    EXPECT_EQ(desk.documents(), laptop.documents());
}

TEST_F(TwoComputers, find_by_its_meaning_what_the_other_one_wrote_and_changed)
{
    test::make_tiny_model(home.path() / "models", "motor tea price roof garden");
    vector::LocalEmbeddingEngine embedder {{.models_folder = home.path() / "models"}, net::make_http_client()};
    auto const nearest = [&](std::string_view question) {
        ingestor::embed_missing_documents(*desk.storage, embedder, {});
        auto const hits = search_vectors_int8(
            *desk.storage, {}, embedder.model_name(), embedder.embed_question(question).value().values, 1);
        return hits && !hits->empty() ? hits->front().target_id : "";
    };
    laptop.add_document("doc_1", "motor");
    records::DecisionOrNote decision {.id = "note_1", .vault_id = "personal", .title = "price", .content = "tea"};
    ASSERT_TRUE(save_decision_or_note(*laptop.storage, decision));
    ASSERT_TRUE(create_meeting(*laptop.storage,
        {.id = "mtg_1", .vault_id = "personal", .title = "roof", .ended_at_ms = clock.ms, .asr_model = "none"}));
    join();
    EXPECT_EQ(nearest("motor"), "doc_1#0");
    EXPECT_EQ(nearest("price tea"), "note_1");
    EXPECT_EQ(nearest("roof"), "mtg_1");

    // The same ones with another text.
    laptop.add_document("doc_1", "garden");
    decision.content = "motor";
    ASSERT_TRUE(save_decision_or_note(*laptop.storage, decision));
    ASSERT_TRUE(update_meeting_notes(*laptop.storage, {}, "mtg_1", "tea"));
    EXPECT_EQ(laptop.sync(), "1 sent, 0 taken over");
    EXPECT_EQ(desk.sync(), "0 sent, 1 taken over");
    EXPECT_EQ(nearest("garden"), "doc_1#0");
    EXPECT_EQ(nearest("price motor"), "note_1");
    EXPECT_EQ(nearest("roof tea"), "mtg_1");
    EXPECT_EQ(nearest("motor"), "note_1");
}
