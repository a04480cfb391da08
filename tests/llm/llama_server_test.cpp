#include "llm/local/llama_server.h"

#include "llm/engines/engines.h"
#include "platform/loopback_port.h"
#include "support/model_server.h"
#include "support/temporary_storage.h"

#include <chrono>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

using namespace vembra;
using namespace vembra::llm;
using testing::HasSubstr;
using testing::StartsWith;

namespace {
struct LlamaServerTest : testing::Test {
    void SetUp() override
    {
        auto const installed = test::install_model_server(storage->protector());
        if (!installed)
            GTEST_SKIP() << "There is no llama-server for this machine";
        model = *installed;
    }

    test::TemporaryStorage storage;
    std::shared_ptr<net::HttpClient> client = net::make_http_client();
    LlamaServer server {storage->protector(), client, {}};
    std::string model;
};
} // namespace

TEST_F(LlamaServerTest, answers_and_ends_at_once_when_the_reader_gives_up)
{
    LlamaServer::Running const running = server.ensure("", LlamaServer::Install::Never).value();
    EXPECT_EQ(running.model, model);
    EXPECT_TRUE(server.status().is_running);
    ModelRequest request {running.base_url, model, "Be brief.", {{"user", "hello"}}, 0.2f, own_server_guards(8)};
    std::string text;
    std::stop_source stop;
    EmitText const emit = [&](std::string_view piece) -> Result<void> {
        text += piece;
        return {};
    };
    LocalAnswer answer(emit, {});
    ASSERT_TRUE(
        stream_chat_completion(*client, CompletionServer::Own, request, server.key(), answer, stop.get_token()));
    EXPECT_FALSE(text.empty());

    request.turns[0].content = std::string(200'000, 'x');
    LocalAnswer none(emit, {});
    EXPECT_THAT(stream_chat_completion(*client, CompletionServer::Own, request, server.key(), none, stop.get_token())
                    .error()
                    .message,
        HasSubstr("exceeds the available context size"));

    request.turns[0].content = "hello";
    request.guards = own_server_guards(4000);
    auto const started = std::chrono::steady_clock::now();
    LocalAnswer broken_off(
        [&](std::string_view) -> Result<void> {
            stop.request_stop();
            return {};
        },
        {});
    EXPECT_EQ(
        stream_chat_completion(*client, CompletionServer::Own, request, server.key(), broken_off, stop.get_token())
            .error()
            .code,
        ErrorCode::Cancelled);
    server.stop();
    EXPECT_FALSE(server.status().is_running);
    EXPECT_LT(std::chrono::steady_clock::now() - started, std::chrono::seconds(1));
}

// Any user of the machine can connect to it. From how much of a guess it has read before, the memory could be guessed.
TEST_F(LlamaServerTest, tells_nothing_to_who_has_no_key)
{
    LlamaServer::Running const running = server.ensure("", LlamaServer::Install::Never).value();
    char const question[] = R"({"prompt": "a", "messages": [{"role": "user", "content": "a"}]})";
    for (char const* const path : {"/completion", "/v1/chat/completions", "/slots", "/props"})
        EXPECT_EQ(
            client->send({.url = running.base_url + path, .method = "POST", .body = question}).value().status, 401)
            << path;
    EXPECT_EQ(platform::owner_of_port(*server.status().port), platform::PortOwner::User);
    EXPECT_EQ(platform::owner_of_port(platform::free_loopback_port().value()), platform::PortOwner::Unknown);
}
