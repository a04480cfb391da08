#pragma once

#include "commands/registry.h"
#include "daemon/runtime_state.h"
#include "support/kept_events.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vembra::test {

// Calls the commands of a fresh program, and keeps what it tells meanwhile.
struct CommandTest : testing::Test {
    // Its answer, or the error's message.
    nlohmann::json call(std::string const& command, nlohmann::json const& arguments)
    {
        auto const answer = commands::registry().call({*daemon, events}, command, arguments.dump());
        return answer ? nlohmann::json::parse(*answer) : nlohmann::json(answer.error().message);
    }

    TemporaryHome home;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon =
        daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    KeptEvents events;
};

} // namespace vembra::test
