#include "mcp/protocol/session.h"
#include "mcp/transport/stdio.h"
#include "support/server_process.h"

#include <future>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace vembra;
using namespace vembra::mcp;

namespace {

struct Echo : RequestHandler {
    std::promise<void> released;
    std::shared_future<void> release = released.get_future().share();

    Outcome handle_request(Request const& request) override
    {
        if (request.method == "wait")
            release.wait();
        if (request.method == "release")
            released.set_value();
        if (request.method == "missing")
            return Refusal(ProtocolError {error_code::RESOURCE_NOT_FOUND, "gone"});
        if (request.method == "ask")
            return Inquiry("question", request.capabilities, [](Answer reply) -> Outcome {
                return Json {{reply ? "heard" : "refused", reply ? *reply : Json(reply.error().message)}};
            });
        return Json {{"method", request.method}, {"version", request.version}};
    }
};

// What a session sent to its client.
struct Heard : Outlet {
    void send(Json const& message) override
    {
        std::lock_guard lock(m_lock);
        m_messages.push_back(message);
        m_more.notify_all();
    }
    bool is_open() const override { return true; }

    // The next message, whose turn it is or for which this waits.
    Json next()
    {
        std::unique_lock lock(m_lock);
        if (!m_more.wait_for(lock, std::chrono::seconds(20), [&] { return !m_messages.empty(); }))
            return nullptr;
        Json message = std::move(m_messages.front());
        m_messages.pop_front();
        return message;
    }
    std::map<Json, Json> answers()
    {
        std::lock_guard lock(m_lock);
        std::map<Json, Json> answers;
        for (Json const& message : m_messages)
            answers[message["id"]] = message.contains("result") ? message["result"] : message["error"];
        return answers;
    }

private:
    std::mutex m_lock;
    std::condition_variable m_more;
    std::deque<Json> m_messages;
};

// Sends lines to a session and gives back what it answered, by id.
std::map<Json, Json> talk(std::string const& lines)
{
    Echo handler;
    Session session(handler);
    auto const heard = std::make_shared<Heard>();
    for (size_t from = 0, end; from < lines.size(); from = end + 1) {
        end = std::min(lines.find('\n', from), lines.size());
        session.take(std::string_view(lines).substr(from, end - from), heard);
    }
    session.finish();
    return heard->answers();
}

std::string request(int id, std::string_view method, std::string_view params = "{}")
{
    return test::request(id, method, params) + "\n";
}

struct Asking : ::testing::Test {
    Echo handler;
    Session session {handler};
    std::shared_ptr<Heard> client = std::make_shared<Heard>();

    void reply(Json id, char const* kind, Json value)
    {
        session.take(Json {{"id", std::move(id)}, {kind, std::move(value)}}.dump(), client);
    }
};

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

TEST(Session, thousands_of_objects_hold_nothing_up)
{
    std::string objects = "{}";
    while (objects.size() < 800'000)
        objects += "," + objects;
    auto const start = std::chrono::steady_clock::now();
    EXPECT_TRUE(talk(R"({"id":1,"method":"fine","params":{"list":[)" + objects + "]}}\n").contains(1));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20)); // a minute, if each one is compared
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
    Session session(handler);
    EXPECT_TRUE(serve_stdio(session, to_server[0], from_server[1], std::chrono::milliseconds(50)));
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

TEST_F(Asking, goes_on_with_the_reply)
{
    session.take(request(0, "initialize", R"({"capabilities":{"sampling":{}}})"), client);
    client->next();
    struct {
        char const* kind;
        Json value;
        Json answer;
    } const cases[] = {
        {"result", {{"action", "accept"}}, {{"heard", {{"action", "accept"}}}}},
        {"result", nullptr, {{"heard", nullptr}}},
        {"error", {{"code", -1}, {"message", "No"}}, {{"refused", "No"}}},
        {"error", 5, {{"refused", "The client gave no reason"}}},
    };
    for (auto const& [kind, value, answer] : cases) {
        session.take(request(1, "ask"), client);
        Json const question = client->next();
        EXPECT_EQ(question["method"], "question");
        EXPECT_EQ(question["params"], Json({{"sampling", Json::object()}}));
        for (Json const& unknown : {Json(), Json(-7), Json("x"), Json::array({1})})
            reply(unknown, "result", {});
        reply(question["id"], kind, value);
        reply(question["id"], "result", "a second one");
        EXPECT_EQ(client->next()["result"], answer);
    }
    session.finish();
    EXPECT_TRUE(client->answers().empty());
}

// A person may take hours, and others ask meanwhile.
TEST_F(Asking, open_questions_hold_nothing_up)
{
    for (int id = 0; id < 100; ++id)
        session.take(request(id, "ask"), client);
    for (int id = 0; id < 100; ++id)
        ASSERT_EQ(client->next()["method"], "question");
    session.take(request(100, "quick"), client);
    EXPECT_EQ(client->next()["result"]["method"], "quick");
    session.finish(); // the replies can't come any more
    auto const answers = client->answers();
    EXPECT_EQ(answers.size(), 100u);
    EXPECT_EQ(answers.at(0)["refused"], "The client closed the connection");
}

TEST_F(Asking, a_cancelled_request_takes_its_question_back)
{
    auto const outlet = std::make_shared<Heard>();
    session.take(request(1, "ask"), outlet);
    Json const question = outlet->next();
    session.take(R"({"method":"notifications/cancelled","params":{"requestId":1}})", client);
    Json const taken_back = outlet->next();
    EXPECT_EQ(taken_back["method"], "notifications/cancelled");
    EXPECT_EQ(taken_back["params"]["requestId"], question["id"]);
    reply(question["id"], "result", {});
    session.take(request(2, "ask"), client);
    client->next();
    session.end();
    session.finish();
    EXPECT_EQ(outlet.use_count(), 1);
    EXPECT_TRUE(outlet->answers().empty());
    EXPECT_EQ(client->next()["method"], "notifications/cancelled");
    EXPECT_TRUE(client->answers().empty());
}

// Newer clients get the question as an answer, and say in the next request what came of it.
TEST_F(Asking, requests_that_stand_alone_are_sent_again_with_the_reply)
{
    Json params = Json::parse(R"({"_meta":{"io.modelcontextprotocol/protocolVersion":"2026-07-28",
        "io.modelcontextprotocol/clientCapabilities":{"elicitation":{}},
        "io.modelcontextprotocol/clientInfo":{"name":"agent","version":"2"}}})");
    session.take(request(1, "ask", params.dump()), client);
    Json const asked = client->next()["result"];
    EXPECT_EQ(asked["resultType"], "input_required");
    ASSERT_EQ(asked["inputRequests"].size(), 1u);
    auto const question = asked["inputRequests"].items().begin();
    EXPECT_EQ(question.value(), Json({{"method", "question"}, {"params", {{"elicitation", Json::object()}}}}));

    params["inputResponses"] = {{"made up", {{"action", "accept"}}}};
    session.take(request(2, "ask", params.dump()), client);
    EXPECT_EQ(client->next()["result"], asked);
    params["inputResponses"] = {{question.key(), {{"action", "accept"}}}};
    session.take(request(3, "ask", params.dump()), client);
    EXPECT_EQ(client->next()["result"]["heard"]["action"], "accept");
    // A yes to one question is none to another.
    params["_meta"]["io.modelcontextprotocol/clientCapabilities"] = {{"sampling", Json::object()}};
    session.take(request(4, "ask", params.dump()), client);
    EXPECT_EQ(client->next()["result"]["resultType"], "input_required");
}

TEST_F(Asking, whoever_listens_for_changes_hears_when_that_ends)
{
    session.take(request(1, "subscriptions/listen", R"({"notifications":{"toolsListChanged":true},
        "_meta":{"io.modelcontextprotocol/protocolVersion":"2026-07-28",
        "io.modelcontextprotocol/clientCapabilities":{}}})"),
        client);
    EXPECT_EQ(client->next()["method"], "notifications/subscriptions/acknowledged");
    EXPECT_TRUE(client->answers().empty());
    session.finish();
    EXPECT_EQ(client->next()["result"]["_meta"]["io.modelcontextprotocol/subscriptionId"], 1);
}
