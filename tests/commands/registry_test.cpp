#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "support/events.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::commands;

namespace {
Result<std::string> greet(Context const&, std::string name, std::optional<uint32_t> times)
{
    return name + std::to_string(times.value_or(1));
}
Result<void> refuse(Context const&, std::vector<std::string> reasons)
{
    if (reasons.empty())
        throw std::runtime_error("no reason");
    return fail(reasons[0]);
}
Result<uint32_t> listen(Context const&, Channel on_event)
{
    return on_event.id;
}
} // namespace

TEST(CommandRegistry, takes_arguments_by_key_and_says_what_is_wrong_with_them)
{
    CommandRegistry commands;
    commands.add("greet", "Greet", {"userName", "times"}, greet);
    commands.add("refuse", "Refuse", {"reasons"}, refuse);
    commands.add("listen", "Listen", {"onEvent"}, listen);
    test::NoEvents events;
    test::TemporaryHome home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();

    struct Case {
        char const* command;
        char const* arguments;
        char const* answer;
    };
    constexpr Case CASES[] = {
        {"greet", R"({"userName": "ann", "other": [1, {}], "times": 3})", "\"ann3\""},
        {"greet", R"({"userName": "ann", "times": null})", "\"ann1\""},
        {"greet", "{}", "invalid args `userName` for command `greet`: command greet missing required key userName"},
        {"greet", "[]", "invalid args `userName` for command `greet`: command greet missing required key userName"},
        {"greet", R"({"userName": 5})",
            "invalid args `userName` for command `greet`: invalid type: integer `5`, expected a string"},
        {"greet", R"({"userName": "ann", "times": -1})",
            "invalid args `times` for command `greet`: invalid value: integer `-1`, expected u32"},
        {"Greet", "{}", "Command Greet not found"},
        {"refuse", R"({"reasons": ["No."]})", "No."},
        {"refuse", R"({"reasons": []})", "Refuse worker join error: no reason"},
        {"listen", R"({"onEvent": "__CHANNEL__:7"})", "7"},
        {"listen", R"({"onEvent": "abc"})",
            "invalid channel value `abc`, expected a string in the `__CHANNEL__:ID` format"},
    };
    for (Case const& c : CASES) {
        auto const answer = commands.call({*daemon, events}, c.command, c.arguments);
        EXPECT_EQ(answer ? *answer : answer.error().message, c.answer) << c.arguments;
    }
}
