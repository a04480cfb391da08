#include "base/text.h"
#include "commands/registry.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/workstation_lock.h"
#include "storage/activity/sessions.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_keys.h"
#include "support/kept_events.h"
#include "support/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>
#include <set>

using namespace vembra;
using Json = nlohmann::json;

// A locked screen takes the key out of memory, and then the device alone can't bring it back.
TEST(VaultCommands, a_memory_under_a_passphrase_is_locked_with_the_screen)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    auto const events = std::make_shared<test::KeptEvents>();
    daemon->events().connect(events);
    auto const call = [&](std::string_view command, Json const& arguments) {
        return commands::registry().call({*daemon, *events}, command, arguments.dump());
    };
    auto const last_told = [&] { return events->emitted.back().second; };
    auto const lock_and_unlock_screen = [&] {
        daemon::zeroize_vault_key_on_lock(*daemon);
        EXPECT_FALSE(daemon->open_vault());
        return daemon::restore_vault_key_after_unlock(*daemon);
    };
    Json const right = {{"passphrase", "four ferries at the pier"}};
    Json const locked = {{"activeVaultId", "personal"}, {"isKeyWrapped", true}, {"isVaultLocked", true}};
    Json const open = {{"activeVaultId", "personal"}, {"isKeyWrapped", true}, {"isVaultLocked", false}};

    EXPECT_TRUE(lock_and_unlock_screen());
    EXPECT_FALSE(call("unlock_vault_with_passphrase", right));
    EXPECT_EQ(last_told()["isVaultLocked"], false);
    ASSERT_TRUE(call("wrap_vault_key", right));
    EXPECT_EQ(last_told(), open);
    EXPECT_TRUE(daemon->open_vault());

    EXPECT_FALSE(lock_and_unlock_screen());
    EXPECT_EQ(last_told(), locked);
    EXPECT_FALSE(call("unlock_vault_with_passphrase", {{"passphrase", "four ferries at the quay"}}));
    EXPECT_EQ(Json::parse(call("get_vault_state", {}).value()), locked);
    EXPECT_EQ(call("unlock_vault_with_passphrase", right).value(), "true");
    EXPECT_EQ(last_told(), open);
    EXPECT_TRUE(daemon->open_vault());
}

TEST(VaultCommands, a_locked_memory_tells_nothing_of_what_it_holds)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    std::ofstream(home.path() / "zanzibar.md") << "# Ferries to Zanzibar\nThe first one leaves at six.\n";
    ASSERT_TRUE(daemon->ingestor().ingest_document({.path = home.path() / "zanzibar.md", .now_ms = now_ms()}).value());
    storage::note_audit_event(daemon->storage(), {}, "ASKED", "query='zanzibar'");
    ASSERT_TRUE(storage::save_activity_session(daemon->storage(),
        {.id = "s1", .vault_id = "personal", .app_name = "gedit", .window_title = "Zanzibar", .start_time = now_ms()}));
    daemon->activity().tick(
        collector::ForegroundSample {.title = "Hotels in Zanzibar", .app_name = "gedit", .sampled_at_ms = now_ms()});
    test::KeptEvents events;
    std::vector<records::RecordTable const*> met;
    std::string const types = commands::registry().script_types(met);
    auto const telling = [&] {
        std::set<std::string> commands;
        for (std::string_view line : text::lines(types)) {
            std::string const name(text::split(line, "\"").at(1));
            if (!text::starts_with_any(name,
                    std::array<std::string_view, 7> {
                        "get_", "list_", "search_", "generate_", "export_gdpr", "explain_", "preview_"}))
                continue;
            auto const answer = commands::registry().call({*daemon, events}, name,
                R"({"limit": 10, "query": "zanzibar", "question": "zanzibar", "pattern": "zanz", "vaultId": "personal"})");
            if (answer && text::contains_ignoring_ascii_case(*answer, "zanzibar"))
                commands.insert(name);
        }
        return commands;
    };
    EXPECT_THAT(telling(), testing::IsSupersetOf({"get_recent_document_artifacts", "get_compliance_status"}));
    ASSERT_TRUE(daemon->storage().keys().put_under_passphrase({}, "four ferries at the pier"));
    daemon::zeroize_vault_key_on_lock(*daemon);
    EXPECT_THAT(telling(), testing::IsEmpty());
}
