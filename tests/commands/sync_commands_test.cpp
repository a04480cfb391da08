#include "base/text.h"
#include "platform/files.h"
#include "support/command_test.h"

#include <fstream>
#include <gmock/gmock.h>

using namespace vembra;
using Json = nlohmann::json;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace {
constexpr std::string_view PASSPHRASE = "four ferries at the pier";

struct SyncCommands : test::CommandTest {
    // What `command` answers on the user's other computer.
    Json there(std::string_view command, Json const& arguments = Json::object())
    {
        auto const answered = commands::registry().call({*other, events}, command, arguments.dump());
        return answered ? Json::parse(*answered) : Json(answered.error().message);
    }
    Json here(std::string_view command, Json const& arguments = Json::object()) { return call(command, arguments); }

    void store(std::string const& name, std::string const& text)
    {
        std::ofstream(home.path() / name) << text;
        here("ingest_document_path", {{"filePath", home.path() / name}});
    }
    bool has_found(Json const& answer, std::string_view text) { return text::contains(answer.dump(), text); }

    std::shared_ptr<daemon::DaemonRuntimeState> const other =
        daemon::DaemonRuntimeState::open({.database = home.path() / "other" / "vembra.db"}).value();
    std::string const folder = home.path() / "shared";
};
} // namespace

TEST_F(SyncCommands, two_computers_meet_in_a_folder)
{
    store("roses.txt", "Roses need water every morning.");
    Json status = here("get_sync_status");
    EXPECT_FALSE(status["isConfigured"]);
    EXPECT_EQ(status["neededPassphrase"], "none");

    // The first one chooses the passphrase.
    Json const choice = {{"provider", "localFileSystem"}, {"remotePath", folder}};
    EXPECT_EQ(here("switch_sync_provider", choice)["neededPassphrase"], "new");
    EXPECT_THAT(here("trigger_sync_now"), HasSubstr("passphrase"));
    ASSERT_EQ(here("set_sync_passphrase", {{"passphrase", PASSPHRASE}}), nullptr);
    Json const first = here("trigger_sync_now");
    ASSERT_TRUE(first.is_object()) << first;
    EXPECT_EQ(first["pushedSegments"], 1);
    EXPECT_EQ(events.emitted.back().first, "sync-status-changed");
    EXPECT_EQ(events.emitted.back().second["state"], "synced");
    EXPECT_EQ(events.emitted.back().second["pendingOplogCount"], 0);

    // The second one is asked for it.
    there("switch_sync_provider", choice);
    EXPECT_TRUE(there("trigger_sync_now").is_string());
    EXPECT_EQ(there("get_sync_status")["neededPassphrase"], "ofOtherComputers");
    EXPECT_TRUE(there("set_sync_passphrase", {{"passphrase", "four fairies at the pier"}}).is_string());
    ASSERT_EQ(there("set_sync_passphrase", {{"passphrase", PASSPHRASE}}), nullptr);
    Json const joined = there("trigger_sync_now");
    ASSERT_TRUE(joined.is_object()) << joined;
    EXPECT_TRUE(has_found(there("search_document_passages", {{"query", "water roses"}}), "every morning"));

    status = there("get_sync_status");
    EXPECT_EQ(status["neededPassphrase"], "none");
    ASSERT_EQ(status["peerDevices"].size(), 2);
    EXPECT_TRUE(status["peerDevices"][0]["isCurrentDevice"]);
    EXPECT_EQ(status["peerDevices"][1]["deviceId"], daemon->hlc().device_id());
    EXPECT_GT(status["peerDevices"][1]["lastSyncedAtMs"], 0);
}

TEST_F(SyncCommands, a_foreign_memory_at_the_same_place_is_in_nobodys_way)
{
    constexpr std::string_view THEIRS = "nine gulls on a mast";
    store("roses.txt", "Roses need water every morning.");
    auto const share = [&](auto const& call, std::string const& place, std::string_view passphrase) {
        call("switch_sync_provider", {{"provider", "localFileSystem"}, {"remotePath", place}});
        call("set_sync_passphrase", {{"passphrase", passphrase}});
        return call("trigger_sync_now", Json::object());
    };
    auto const on_this = [&](std::string_view command, Json const& arguments) { return here(command, arguments); };
    auto const on_other = [&](std::string_view command, Json const& arguments) { return there(command, arguments); };
    ASSERT_TRUE(share(on_this, folder, PASSPHRASE).is_object());
    there("ingest_document_path", {{"filePath", home.path() / "roses.txt"}});
    ASSERT_TRUE(share(on_other, home.path() / "theirs", THEIRS).is_object());
    fs::copy(home.path() / "theirs", folder, fs::copy_options::recursive | fs::copy_options::skip_existing);

    ASSERT_TRUE(here("trigger_sync_now").is_object());
    Json const status = here("get_sync_status");
    EXPECT_EQ(status["neededPassphrase"], "none");
    ASSERT_EQ(status["peerDevices"].size(), 2);
    EXPECT_TRUE(status["peerDevices"][1]["keepsOtherMemory"]);
    EXPECT_EQ(here("set_sync_passphrase", {{"passphrase", "five ferries at the pier"}}), nullptr);
    EXPECT_TRUE(here("set_sync_passphrase", {{"passphrase", "ten gulls on a mast"}, {"joins", true}}).is_string());
    EXPECT_EQ(here("set_sync_passphrase", {{"passphrase", THEIRS}, {"joins", true}}), nullptr);
    EXPECT_FALSE(here("get_sync_status")["peerDevices"][1]["keepsOtherMemory"]);
}

TEST_F(SyncCommands, who_stops_sharing_keeps_the_memory_and_leaves_nothing_that_nobody_needs)
{
    store("roses.txt", "Roses need water every morning.");
    here("switch_sync_provider", {{"provider", "localFileSystem"}, {"remotePath", folder}});
    here("set_sync_passphrase", {{"passphrase", PASSPHRASE}});
    for (int time = 0; time < 2; ++time) { // it may begin again
        ASSERT_EQ(here("trigger_sync_now")["pushedSegments"], 1);
        EXPECT_FALSE(here("stop_sharing")["isConfigured"]);
        for (auto const& left : fs::recursive_directory_iterator(folder))
            EXPECT_TRUE(left.is_directory()) << left.path();
        here("switch_sync_provider", {{"provider", "localFileSystem"}, {"remotePath", folder}});
    }
    EXPECT_TRUE(has_found(here("search_document_passages", {{"query", "water roses"}}), "every morning"));
}

TEST_F(SyncCommands, who_chooses_another_place_leaves_nothing_at_the_former_one)
{
    auto const files = [](fs::path const& place) { // that hold something of the memory
        auto const all = fs::recursive_directory_iterator(place);
        return std::count_if(
            begin(all), end(all), [](auto const& entry) { return entry.path().extension() == ".vbz"; });
    };
    auto const choose = [&](std::string const& place) {
        return Json {{"provider", "localFileSystem"}, {"remotePath", place}};
    };
    store("roses.txt", "Roses need water every morning.");
    here("switch_sync_provider", choose(folder));
    here("set_sync_passphrase", {{"passphrase", PASSPHRASE}});
    here("trigger_sync_now");
    there("switch_sync_provider", choose(folder));
    there("set_sync_passphrase", {{"passphrase", PASSPHRASE}, {"joins", true}});
    there("trigger_sync_now");
    store("tulips.txt", "Tulips need a cold winter.");
    here("trigger_sync_now"); // which the other one hasn't read yet

    here("switch_sync_provider", choose(folder)); // is the same
    here("trigger_sync_now");
    EXPECT_GT(files(folder), 0);
    std::string const another = home.path() / "another";
    here("switch_sync_provider", choose(another));
    daemon = nullptr; // before the first exchange there
    daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    ASSERT_TRUE(here("trigger_sync_now").is_object());
    EXPECT_TRUE(there("trigger_sync_now").is_object());
    there("switch_sync_provider", choose(another));
    ASSERT_TRUE(there("trigger_sync_now").is_object());
    EXPECT_EQ(files(folder), 0);
    for (char const* const word : {"roses", "tulips"})
        EXPECT_TRUE(has_found(there("search_document_passages", {{"query", word}}), "need")) << word;
}

TEST_F(SyncCommands, a_former_place_that_is_out_of_reach_is_left_once_it_is_back_or_given_up_and_told)
{
    store("roses.txt", "Roses need water every morning.");
    here("switch_sync_provider", {{"provider", "localFileSystem"}, {"remotePath", folder}});
    here("set_sync_passphrase", {{"passphrase", PASSPHRASE}});
    ASSERT_TRUE(here("trigger_sync_now").is_object());
    auto const is_anything_left = [&] {
        auto const all = fs::recursive_directory_iterator(folder);
        return std::any_of(begin(all), end(all), [](auto const& entry) { return entry.is_regular_file(); });
    };
    fs::rename(folder, home.path() / "unplugged");
    here("switch_sync_provider", {{"provider", "localFileSystem"}, {"remotePath", home.path() / "another"}});
    ASSERT_TRUE(here("trigger_sync_now").is_object());
    fs::rename(home.path() / "unplugged", folder);
    EXPECT_TRUE(is_anything_left());
    ASSERT_TRUE(here("trigger_sync_now").is_object());
    EXPECT_FALSE(is_anything_left());

    here("switch_sync_provider", {{"provider", "localFileSystem"}, {"remotePath", folder}});
    fs::rename(home.path() / "another", home.path() / "unplugged");
    ASSERT_TRUE(here("trigger_sync_now").is_object());
    here("stop_sharing");
    EXPECT_TRUE(has_found(here("get_compliance_status"), "SYNC_FORMER_PLACE_KEPT"));
}

TEST_F(SyncCommands, a_store_that_wants_a_new_sign_in_says_so)
{
    here("set_sync_passphrase", {{"passphrase", PASSPHRASE}});
    here("switch_sync_provider", {{"provider", "googleDrive"}});
    EXPECT_TRUE(here("trigger_sync_now").is_string());
    ASSERT_GE(events.emitted.size(), 2U);
    auto const& [name, payload] = events.emitted[events.emitted.size() - 2];
    EXPECT_EQ(name, "sync-auth-expired");
    EXPECT_EQ(payload["provider"], "GoogleDrive");
}

TEST_F(SyncCommands, secrets_are_nowhere_in_the_clear)
{
    testing::internal::CaptureStderr();
    here("set_sync_passphrase", {{"passphrase", PASSPHRASE}});
    here("save_sync_secret", {{"name", "webdav_password"}, {"secret", "tr0ub4dor"}});
    here("save_sync_secret", {{"name", "s3_secret_key"}, {"secret", "tr0ub4dor"}});
    EXPECT_TRUE(here("save_sync_secret", {{"name", "device_id"}, {"secret", "x"}}).is_string());
    std::string told;
    for (Json const& config : {Json {{"provider", "webDav"}, {"webdavUrl", "https://no-such-host.invalid/dav"}},
             Json {{"provider", "webDav"}, {"webdavUrl", "https://ann:tr0ub4dor@127.0.0.1/"}},
             Json {{"provider", "s3"}, {"s3Endpoint", "https://no-such-host.invalid"}, {"s3Bucket", "b"},
                 {"s3AccessKeyId", "id"}}}) {
        Json whole = config;
        whole.update({{"schedule", "manualOnly"}, {"autoSyncOnLock", false}, {"autoCompaction", true}});
        here("configure_sync_settings", {{"config", whole}});
        here("switch_sync_provider", {{"provider", config["provider"]}});
        told += here("trigger_sync_now").dump();
    }
    told += testing::internal::GetCapturedStderr();
    EXPECT_THAT(told, Not(HasSubstr("tr0ub4dor")));
    EXPECT_THAT(told, Not(HasSubstr(std::string(PASSPHRASE))));
    for (auto const& file : fs::recursive_directory_iterator(home.path())) {
        if (!file.is_regular_file())
            continue;
        Bytes const content = platform::read_file(file.path()).value().value();
        EXPECT_EQ(text_of(content).find("tr0ub4dor"), std::string_view::npos) << file.path();
        EXPECT_EQ(text_of(content).find(PASSPHRASE), std::string_view::npos) << file.path();
    }
}

TEST_F(SyncCommands, a_place_is_kept_until_another_is_chosen)
{
    fs::create_directories(home.path() / "OneDrive");
    Json const found = here("detect_local_cloud_sync_folders");
    EXPECT_EQ(found["onedrivePath"], (home.path() / "OneDrive/Apps/Vembra/cloud_vault").string());
    EXPECT_EQ(found["googleDrivePath"], nullptr);

    Json config =
        here("switch_sync_provider", {{"provider", "oneDrive"}, {"remotePath", found["onedrivePath"]}})["config"];
    EXPECT_EQ(config["provider"], "oneDrive");
    EXPECT_EQ(config["customCloudFolder"], found["onedrivePath"]);
    here("switch_sync_provider", {{"provider", "local_fs"}, {"remotePath", folder}});
    config = here("switch_sync_provider", {{"provider", "local_fs"}, {"remotePath", "  "}})["config"];
    EXPECT_EQ(config["localBackupDir"], folder);
    EXPECT_EQ(config["customCloudFolder"], nullptr);
    EXPECT_THAT(here("switch_sync_provider", {{"provider", "enterpriseMesh"}}), HasSubstr("team spaces"));
    EXPECT_EQ(here("get_sync_status")["config"], config);
    EXPECT_EQ(here("get_sync_bandwidth_stats")["estimatedAnnualMb"], 2.5);
}
