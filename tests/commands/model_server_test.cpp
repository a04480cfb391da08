// The way from a question to a real model's answer, in a program of its own.
#include "daemon/runtime/runtime_state.h"
#include "net/reachable.h"
#include "places.h"
#include "storage/conversations/chats.h"
#include "support/model_server.h"
#include "support/server_process.h"
#include "support/temporary_home.h"

#include <chrono>
#include <csignal>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <thread>

using namespace vembra;
using testing::HasSubstr;
using Json = nlohmann::json;

namespace {
struct ModelServerTest : testing::Test {
    void SetUp() override
    {
        auto const daemon = daemon::DaemonRuntimeState::open({.database = database}).value();
        EXPECT_TRUE(storage::save_chat_thread(daemon->storage(), {.id = "thread", .vault_id = "personal"}));
        if (!test::install_model_server(daemon->storage().protector()))
            GTEST_SKIP() << "There is no llama-server for this machine";
    }
    // What the program answers, and what it told before.
    Json call(test::ServerProcess& program, std::string const& command, Json const& arguments = Json::object())
    {
        told.clear();
        program.send(Json {{"cmd", command}, {"args", arguments}}.dump());
        for (;;) {
            Json const line = Json::parse(program.line().value());
            if (!line.contains("message") && !line.contains("event"))
                return line;
            told.push_back(line);
        }
    }
    Json ask(test::ServerProcess& program)
    {
        return call(program, "send_chat_message",
            {{"threadId", "thread"}, {"userMessage", "Why do whales sing?"}, {"onEvent", "__CHANNEL__:1"}})["ok"];
    }

    test::TemporaryHome home;
    std::filesystem::path const database = home.path() / "data" / "vembra.db";
    std::vector<Json> told;
};
} // namespace

TEST_F(ModelServerTest, answers_questions_and_ends_with_the_program_however_that_ends)
{
    test::ServerProcess program(VEMBRA_BIN_DIR "/vembra-call", {database});
    call(program, "save_llm_settings", {{"maxTokens", 128}});
    Json const answer = ask(program);
    EXPECT_GT(told.size(), 4) << answer; // word by word
    EXPECT_EQ(answer["content"], told.back()["message"]["data"]["full_text"]);

    std::string const endpoint = call(program, "get_local_gguf_status")["ok"]["endpoint"];
    EXPECT_TRUE(net::is_reachable(endpoint, std::chrono::seconds(1)));
    ::kill(program.id(), SIGKILL);
    EXPECT_EQ(program.wait(), -SIGKILL);
    auto const deadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    while (net::is_reachable(endpoint, std::chrono::seconds(1)) && std::chrono::steady_clock::now() < deadline)
        std::this_thread::yield();
    EXPECT_FALSE(net::is_reachable(endpoint, std::chrono::seconds(1)));
}
