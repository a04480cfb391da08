#include "mcp/protocol/session.h"
#include "support/server_process.h"

#include <future>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

using namespace vembra;
using namespace vembra::mcp;

namespace {

struct Echo : RequestHandler {
    std::promise<void> released;
    std::shared_future<void> release = released.get_future().share();

    Answer handle_request(Request const& request) override
    {
        if (request.method == "wait")
            release.wait();
        if (request.method == "release")
            released.set_value();
        if (request.method == "missing")
            return Refusal(ProtocolError {error_code::RESOURCE_NOT_FOUND, "gone"});
        return Json {{"method", request.method}, {"version", request.version}};
    }
};

// Sends lines to a session and gives back what it answered, by id.
std::map<Json, Json> talk(std::string const& lines)
{
    int to_server[2];
    int from_server[2];
    EXPECT_EQ(pipe(to_server) + pipe(from_server), 0);
    std::thread writer([&] {
        EXPECT_EQ(write(to_server[1], lines.data(), lines.size()), ssize_t(lines.size()));
        close(to_server[1]);
    });
    std::string output;
    std::thread reader([&] {
        char buffer[4096];
        for (ssize_t count; (count = read(from_server[0], buffer, sizeof(buffer))) > 0;)
            output.append(buffer, size_t(count));
    });
    Echo handler;
    EXPECT_TRUE(Session(handler, to_server[0], from_server[1]).serve());
    close(from_server[1]);
    writer.join();
    reader.join();
    close(to_server[0]);
    close(from_server[0]);
    std::map<Json, Json> answers;
    for (size_t from = 0, end; (end = output.find('\n', from)) != output.npos; from = end + 1) {
        Json message = Json::parse(output.substr(from, end - from));
        answers[message["id"]] = message.contains("result") ? message["result"] : message["error"];
    }
    return answers;
}

std::string request(int id, std::string_view method, std::string_view params = "{}")
{
    return test::request(id, method, params) + "\n";
}

} // namespace

TEST(Session, answers_when_ready_whatever_the_order)
{
    auto const answers = talk(request(1, "wait") + request(2, "quick") + request(3, "release"));
    ASSERT_EQ(answers.size(), 3u);
    EXPECT_EQ(answers.at(1)["method"], "wait");
}

TEST(Session, rubbish_is_answered_and_the_next_request_too)
{
    auto const answers = talk("{broken\n\n[]\n42\n{\"id\":{},\"method\":\"x\"}\n" + request(1, "fine"));
    EXPECT_EQ(answers.at(1)["method"], "fine");
    EXPECT_EQ(answers.at(nullptr)["code"], error_code::INVALID_REQUEST);
}

TEST(Session, half_an_emoji_does_not_cost_the_request)
{
    auto const answers = talk(request(1, R"(cut \ud83d)") + request(2, R"(\uDE00\\ud83d \ud83d\ude00)"));
    EXPECT_EQ(answers.at(1)["method"], "cut \uFFFD");
    EXPECT_EQ(answers.at(2)["method"], "\uFFFD\\ud83d 😀");
}

TEST(Session, a_cancelled_request_gets_no_answer)
{
    auto const answers = talk(request(1, "wait")
        + R"({"method":"notifications/cancelled","params":{"requestId":1}})"
          "\n"
        + request(2, "release"));
    EXPECT_FALSE(answers.contains(1));
    EXPECT_TRUE(answers.contains(2));
}

TEST(Session, ends_with_a_client_that_closed_its_end_and_never_reads)
{
    int to_server[2];
    int from_server[2];
    ASSERT_EQ(pipe(to_server) + pipe(from_server), 0);
    std::string lines;
    for (int id = 0; id < 500; ++id) // fits into a pipe, and the answers don't
        lines += request(id, "quick") + "x\nx\nx\n";
    ASSERT_EQ(write(to_server[1], lines.data(), lines.size()), ssize_t(lines.size()));
    close(to_server[1]);
    Echo handler;
    EXPECT_TRUE(Session(handler, to_server[0], from_server[1], std::chrono::milliseconds(50)).serve());
    for (int end : {to_server[0], from_server[0], from_server[1]})
        close(end);
}

TEST(Session, initialize_agrees_only_on_versions_that_it_can)
{
    struct Case {
        char const* asked;
        char const* agreed;
    };
    for (auto [asked, agreed] : {Case {"2024-11-05", "2024-11-05"}, Case {"2025-11-25", "2025-11-25"},
             Case {"2026-07-28", "2025-11-25"}, Case {"1999-01-01", "2025-11-25"}}) {
        auto const answers = talk(
            request(1, "initialize", std::string(R"({"protocolVersion":")") + asked + R"("})") + request(2, "next"));
        EXPECT_EQ(answers.at(1)["protocolVersion"], agreed);
        EXPECT_EQ(answers.at(1)["capabilities"].size(), 3u);
        EXPECT_EQ(answers.at(2)["version"], agreed);
    }
}

TEST(Session, requests_that_state_their_version_need_their_metadata)
{
    std::string const version = R"("io.modelcontextprotocol/protocolVersion":)";
    std::string const capabilities = R"("io.modelcontextprotocol/clientCapabilities":{})";
    auto const answers = talk(request(1, "a", R"({"_meta":{)" + version + R"("2026-07-28",)" + capabilities + "}}")
        + request(2, "b", R"({"_meta":{)" + version + R"("2026-07-28"}})")
        + request(3, "c", R"({"_meta":{)" + version + R"("2031-01-01"}})") + request(4, "server/discover")
        + request(5, "missing", R"({"_meta":{)" + version + R"("2026-07-28",)" + capabilities + "}}")
        + request(6, "missing"));
    EXPECT_EQ(answers.at(1)["version"], "2026-07-28");
    EXPECT_EQ(answers.at(1)["resultType"], "complete");
    EXPECT_EQ(answers.at(2)["code"], error_code::INVALID_PARAMS);
    EXPECT_EQ(answers.at(3)["code"], error_code::UNSUPPORTED_VERSION);
    EXPECT_EQ(answers.at(3)["data"]["supported"].size(), 5u);
    EXPECT_EQ(answers.at(4)["code"], error_code::INVALID_PARAMS);
    EXPECT_EQ(answers.at(5)["code"], error_code::INVALID_PARAMS);
    EXPECT_EQ(answers.at(6)["code"], error_code::RESOURCE_NOT_FOUND);
}
