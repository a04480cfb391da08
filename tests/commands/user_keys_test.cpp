#include "commands/registry.h"
#include "commands/user_keys.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/vaults/protected_settings.h"
#include "support/kept_events.h"
#include "support/program.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::commands;
using testing::HasSubstr;
using testing::Not;
using Json = nlohmann::json;

TEST(UserKeys, are_used_and_never_seen_again)
{
    constexpr char KEY[] = "sk-live-0123456789abcdefWXYZ";
    test::TemporaryHome const home;
    test::KeptEvents events;
    std::string seen;
    auto daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    auto const call = [&](std::string const& command, Json const& arguments) {
        auto const answer = registry().call({*daemon, events}, command, arguments.dump());
        seen += answer ? *answer : answer.error().message;
        return answer ? Json::parse(*answer) : Json(answer.error().message);
    };

    Json const statuses = call("save_byok_credentials",
        {{"credentials", {{{"provider", " Claude "}, {"apiKey", std::string(" ") + KEY}, {"label", " "}}}}});
    EXPECT_EQ(statuses[1]["provider"], "anthropic");
    EXPECT_EQ(statuses[1]["maskedLast4"], "WXYZ");
    EXPECT_EQ(statuses[1]["label"], nullptr);
    EXPECT_FALSE(statuses[0]["configured"]);
    ASSERT_EQ(events.emitted.size(), 2);
    EXPECT_EQ(events.emitted[0].first, "byok-status-changed");
    EXPECT_EQ(events.emitted[1].second["hasClaudeKey"], true);

    llm::LlmSettings settings {
        .active_tier = records::ModelTier::ByokCloud, .active_provider = llm::LlmProvider::Claude};
    EXPECT_EQ(text_of(user_key(daemon->storage(), settings).view()), KEY);
    settings.active_provider = llm::LlmProvider::OpenAi;
    EXPECT_TRUE(user_key(daemon->storage(), settings).empty());

    EXPECT_EQ(call("save_byok_credentials", {{"credentials", {{{"provider", "AZURE "}, {"apiKey", KEY}}}}}),
        "Unsupported BYOK provider 'azure'");
    call("save_byok_credentials", {{"credentials", KEY}}); // refused, and quoted by whoever reads arguments
    EXPECT_EQ(call("delete_byok_credential", {{"provider", "anthropic"}})[1]["configured"], false);
    EXPECT_EQ(call("get_llm_settings", Json::object())["hasClaudeKey"], false);
    for (auto const& [event, payload] : events.emitted)
        seen += payload.dump();
    EXPECT_THAT(seen, Not(HasSubstr("0123456789")));
    EXPECT_EQ(test::output_of("cat /proc/" + std::to_string(::getpid()) + "/coredump_filter"), "00000000\nexit 0");
}
