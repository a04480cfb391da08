#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/workstation_lock.h"
#include "support/kept_events.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>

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
