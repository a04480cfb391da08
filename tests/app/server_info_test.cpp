#include "app/commands/window_commands.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "places.h"
#include "support/events.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vembra::app {

TEST(ServerInfo, tells_what_an_assistant_would_get)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    test::NoEvents events;
    auto const info =
        nlohmann::json::parse(page_commands().call({*daemon, events}, "get_mcp_server_info", "{}").value());
    EXPECT_EQ(info["binaryPath"], VEMBRA_BIN_DIR "/vembra-mcp");
    EXPECT_EQ(info["serverInstalled"], true);
    EXPECT_EQ(info["tools"][0], "ask_memory");
    EXPECT_EQ(info["toolsCount"], info["tools"].size());
    EXPECT_EQ(info["activeVaultId"], "personal");
    EXPECT_EQ(info["complianceMode"], "standard");
}

} // namespace vembra::app
