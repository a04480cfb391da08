#pragma once

#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "support/kept_events.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vembra::test {

// Calls the commands of a fresh program, and keeps what it tells meanwhile.
struct CommandTest : testing::Test {
    Result<std::string> answer(std::string_view command, std::string_view arguments = "{}")
    {
        return commands::registry().call({*daemon, events}, command, arguments);
    }
    // The same in JSON, or the error's message.
    nlohmann::json call(std::string_view command, nlohmann::json const& arguments)
    {
        auto const answered = answer(command, arguments.dump());
        return answered ? nlohmann::json::parse(*answered) : nlohmann::json(answered.error().message);
    }

    TemporaryHome home;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon =
        daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    KeptEvents events;
};

} // namespace vembra::test
