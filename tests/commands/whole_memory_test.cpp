#include "base/text.h"
#include "connectors/calendar.h"
#include "platform/files.h"
#include "records/record.h"
#include "storage/databases/care.h"
#include "storage/databases/database_key.h"
#include "storage/databases/vault_files.h"
#include "storage/vaults/isolated_vaults.h"
#include "storage/vaults/protected_settings.h"
#include "storage/vaults/vault_profiles.h"
#include "support/command_test.h"
#include "support/one_of_each.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

using namespace vembra;
using namespace vembra::storage;
using Json = nlohmann::json;
using Texts = std::set<std::string>;

namespace fs = std::filesystem;

// A memory with one record of each kind about "quagga", and another one about "heron" of a month before.
struct WholeMemory : test::CommandTest, testing::WithParamInterface<char const*> {
    void SetUp() override
    {
        ASSERT_TRUE(upsert_vault_profile(
            daemon->storage(), {.vault_id = "org:acme", .display_name = "Acme", .created_at_ms = now}));
        ASSERT_FALSE(call("switch_active_vault", {{"vaultId", GetParam()}}).is_string());
        fill(*daemon, "old", "xheron", "Birds", now - 30 * DAY_MS);
        fill(*daemon, "new", "xquagga", "Extinct", now);
    }
    void fill(daemon::DaemonRuntimeState& program, std::string const& id, std::string const& word,
        std::string const& project, int64_t time)
    {
        test::store_one_of_each(program.storage(), vault, {id, word, project, time});
    }
    // Calendars have no table.
    void plan(std::string const& title, int64_t time)
    {
        auto events = connectors::calendar_events(daemon->storage(), vault).value();
        events.push_back({.event_id = title, .title = title, .start_ms = time, .end_ms = time + 1});
        ASSERT_TRUE(set_protected_setting(
            daemon->storage(), "connector_calendar_events_v1:" + vault.text(), bytes_of(records::serialize(events))));
    }
    std::string planned() { return records::serialize(connectors::calendar_events(daemon->storage(), vault).value()); }

    Texts all(std::string_view word) { return test::texts_of_each(daemon->storage(), word); }
    Texts kept(std::string_view word) { return test::texts_in_vault(daemon->storage(), vault, word, &seals); }

    // What any file of the data folder holds of a word, also in unused parts of databases and of their copies.
    Texts on_disk(std::string_view word)
    {
        Texts found;
        for (fs::directory_entry const& file : fs::recursive_directory_iterator(home.path())) {
            if (!file.is_regular_file())
                continue;
            std::string content = database_pages(file.path());
            if (content.empty())
                content = text_of(platform::read_file(file.path()).value().value());
            for (std::string const& text : test::texts_in(content, word))
                found.insert(file.path().filename().string() + ": " + text);
            for (auto const& [seal, text] : seals) {
                if (text.starts_with(word) && text::contains(content, seal))
                    found.insert(file.path().filename().string() + ": sealed " + text);
            }
        }
        return found;
    }
    std::string database_pages(fs::path const& file)
    {
        std::string const name = file.filename();
        if (!name.ends_with(".db") && !name.ends_with(".copy"))
            return {};
        Storage& storage = daemon->storage();
        fs::path const database = name.ends_with(".copy") ? file.parent_path() / file.stem() : file;
        SecretBytes const key = database.filename() == *isolated_vault_file_name(ACME)
            ? storage.isolated_vaults().key_of(ACME).value()
            : load_or_protect_sqlcipher_key(database, storage.protector()).value();
        auto const db = Connection::open_keyed(file, key, Connection::Mode::ReadOnly).value();
        sqlite3_int64 size = 0;
        unsigned char* const bytes = sqlite3_serialize(db->handle(), "main", &size, 0);
        EXPECT_TRUE(bytes) << file;
        std::string pages(reinterpret_cast<char*>(bytes), size_t(size));
        sqlite3_free(bytes);
        return pages;
    }

    VaultId const ACME {"org:acme"};
    int64_t const now = now_ms();
    VaultId const vault {GetParam()};
    std::map<std::string, std::string> seals; // of all that was kept when somebody looked
};
INSTANTIATE_TEST_SUITE_P(EachVault, WholeMemory, testing::Values("personal", "org:acme"));

TEST_P(WholeMemory, can_be_taken_along)
{
    EXPECT_THAT(kept("xquagga"), testing::IsSupersetOf(all("xquagga")));
    std::string const exported = call("export_gdpr_archive", Json::object()).get<std::string>();
    EXPECT_THAT(test::texts_in(exported, "xquagga"), testing::IsSupersetOf(all("xquagga")));
}

TEST_P(WholeMemory, comes_back_from_a_backup)
{
    std::string const backup = home.path() / "memory.vbz";
    ASSERT_FALSE(call("export_vbz_backup", {{"destinationPath", backup}, {"passphrase", "four ferries at the pier"}})
                     .is_string());
    test::CommandTest& other = *this;
    other.daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "other" / "vembra.db"}).value();
    ASSERT_TRUE(upsert_vault_profile(
        daemon->storage(), {.vault_id = "org:acme", .display_name = "Acme", .created_at_ms = now}));
    ASSERT_FALSE(call("switch_active_vault", {{"vaultId", GetParam()}}).is_string());
    auto const restored = call("import_vbz_backup", {{"filePath", backup}, {"passphrase", "four ferries at the pier"}});
    ASSERT_FALSE(restored.is_string()) << restored;
    EXPECT_THAT(kept("xquagga"), testing::IsSupersetOf(all("xquagga")));
}

TEST_P(WholeMemory, leaves_nothing_behind_however_it_is_erased)
{
    struct {
        char const* command;
        Json arguments;
    } const ways[] = {
        {"gdpr_purge_data", {{"sinceMs", now}, {"untilMs", now + 1}}},
        {"gdpr_purge_data", {{"sinceMs", now}}},
        {"gdpr_purge_data", {{"projectName", "Extinct"}}},
        {"gdpr_purge_data", Json::object()},
        {"crypto_shred_memory", Json::object()},
    };
    for (auto const& [command, arguments] : ways) {
        SCOPED_TRACE(command + arguments.dump());
        fill(*daemon, "new", "xquagga", "Extinct", now);
        plan("xquagga", now);
        look_after_databases(daemon->storage());
        EXPECT_THAT(kept("xquagga"), testing::IsSupersetOf(all("xquagga")));
        Json const erased = call(command, arguments);
        ASSERT_FALSE(erased.is_string()) << erased;
        EXPECT_THAT(on_disk("xquagga"), testing::IsEmpty());
        if (std::string_view(command) == "gdpr_purge_data") { // the other one leaves no key to look with
            EXPECT_THAT(kept("xquagga"), testing::IsEmpty());
        }
        if (!arguments.contains("projectName")) { // what is planned belongs to none
            EXPECT_EQ(planned(), "[]");
        }
    }
}

TEST_P(WholeMemory, loses_one_thing_without_a_trace)
{
    struct {
        char const* command;
        Json arguments;
        std::vector<std::string> gone;
    } const things[] = {
        {"delete_decision", {{"id", "d_new"}}, {"decisionsandnotes"}},
        {"delete_chat_thread", {{"threadId", "t_new"}}, {"chatthreads", "chatmessages"}},
        {"delete_meeting", {{"meetingId", "meet_new"}}, {"meetings", "meetingutterances", "meetingactionitems"}},
    };
    look_after_databases(daemon->storage());
    (void)kept("xquagga");
    for (auto const& [command, arguments, gone] : things) {
        EXPECT_FALSE(call(command, arguments).is_string()) << command;
        for (std::string const& text : gone)
            EXPECT_THAT(on_disk("xquagga" + text), testing::IsEmpty());
    }
}

TEST_P(WholeMemory, expires)
{
    look_after_databases(daemon->storage());
    EXPECT_FALSE(kept("xheron").empty());
    Json const changed = call(
        "update_compliance_settings", {{"complianceMode", "standard"}, {"retentionDays", 20}, {"allowCloudLlm", true}});
    ASSERT_FALSE(changed.is_string()) << changed;
    EXPECT_THAT(kept("xheron"), testing::IsEmpty());
    EXPECT_THAT(on_disk("xheron"), testing::IsEmpty());
    EXPECT_THAT(kept("xquagga"), testing::IsSupersetOf(all("xquagga")));
}
