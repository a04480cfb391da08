#include "mcp/transport/http.h"
#include "support/loopback_client.h"
#include "support/server_process.h"

#include <atomic>
#include <fmt/format.h>
#include <future>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::mcp;
using namespace std::chrono_literals;
using test::LoopbackClient;
using test::request;

namespace {

struct Handler : RequestHandler {
    std::atomic<int> asked = 0;
    std::promise<void> waiting;
    std::promise<void> cancelled;

    Outcome handle_request(Request const& request) override
    {
        ++asked;
        if (request.method == "missing")
            return Refusal(ProtocolError {error_code::METHOD_NOT_FOUND, request.method});
        if (request.method == "ask")
            return Inquiry("question", {}, [](Answer reply) -> Outcome { return reply; });
        if (request.method == "wait") {
            waiting.set_value();
            std::promise<void> end;
            std::stop_callback const notice(request.cancelled, [&] { end.set_value(); });
            end.get_future().wait();
            cancelled.set_value();
        }
        return Json {{"version", request.version}};
    }
};

constexpr std::string_view LOCAL = "Host: localhost:8787\r\n";
constexpr std::string_view KNOWN = "Authorization: Bearer swordfish\r\n";
constexpr std::string_view METADATA = R"({"_meta":{"io.modelcontextprotocol/protocolVersion":"2026-07-28",)"
                                      R"("io.modelcontextprotocol/clientCapabilities":{}}})";
constexpr std::string_view NEW = "MCP-Protocol-Version: 2026-07-28\r\n";
constexpr std::string_view BOTH = "Accept: application/json, text/event-stream\r\nContent-Type: application/json\r\n";

struct HttpAssistant : ::testing::Test {
    std::atomic<size_t> guesses = 0; // that the server has told of
    Handler handler;
    std::unique_ptr<HttpTransport> server = start(5min);
    std::jthread serving;

    std::unique_ptr<HttpTransport> start(std::chrono::milliseconds idle_limit)
    {
        auto started = HttpTransport::start(handler,
            {.token = SecretBytes(bytes_of("swordfish")),
                .idle_limit = idle_limit,
                .note_guesses = [this](size_t count) { guesses += count; }});
        EXPECT_TRUE(started);
        return std::move(*started);
    }

    static std::string with_body(std::string_view head, std::string_view body)
    {
        return fmt::format("{}Content-Length: {}\r\n\r\n{}", head, body.size(), body);
    }
    static std::string post(std::string_view headers, std::string_view body)
    {
        return with_body(fmt::format("POST /mcp HTTP/1.1\r\n{}{}{}{}", LOCAL, KNOWN, BOTH, headers), body);
    }
    // The whole answer, after which the connection ends.
    std::string answer_to(std::string text)
    {
        LoopbackClient client(server->port());
        client.send(text.insert(text.find("\r\n"), "\r\nConnection: close"));
        return client.read();
    }
    void leave_during(std::string const& request)
    {
        LoopbackClient client(server->port());
        client.send(request);
        handler.waiting.get_future().wait();
    }
    // The header that names a new session.
    std::string begin_session()
    {
        std::string const answer = answer_to(post("", request(1, "initialize", R"({"protocolVersion":"2025-06-18"})")));
        size_t const at = answer.find("Mcp-Session-Id");
        return at == answer.npos ? answer : answer.substr(at, answer.find("\n", at) + 1 - at);
    }
};

} // namespace

TEST_F(HttpAssistant, is_answered_only_on_this_machine_and_with_the_token)
{
    struct Case {
        std::string_view host;
        std::string_view more;
        int status;
        std::string_view path = "/mcp";
    };
    for (Case const& c : {
             Case {"localhost", KNOWN, 200},
             Case {"LOCALHOST:8787", "authorization: bearer swordfish\r\n", 200},
             Case {"127.0.0.1:1", KNOWN, 200, "/mcp/below"},
             Case {"[::1]:8787", KNOWN, 200},
             Case {"localhost", "Origin: https://127.0.0.1\r\nAuthorization: Bearer swordfish\r\n", 200},
             Case {"localhost", "Origin: http://[::1]:5173/app\r\nAuthorization: Bearer swordfish\r\n", 200},
             Case {"localhost", KNOWN, 404, "/"},
             Case {"localhost", KNOWN, 404, "/mcpx"},
             Case {"localhost", "", 401},
             Case {"localhost", "", 401, "/"},
             Case {"localhost", "", 404, "/.well-known/oauth-protected-resource"},
             Case {"localhost", "Authorization: Bearer \r\n", 401},
             Case {"localhost", "Authorization: BEARER swordfish\r\n", 401},
             Case {"localhost", "Authorization: Bearer  swordfish\r\n", 401},
             Case {"localhost", "Authorization: Bearer swordfis\r\n", 401},
             Case {"localhost", "Authorization: Bearer swordfish1\r\n", 401},
             Case {"localhost", "Authorization: Basic swordfish\r\nAuthorization: Bearer swordfish\r\n", 401},
             Case {"", KNOWN, 403},
             Case {"::1", KNOWN, 403},
             Case {"127.0.0.2", KNOWN, 403},
             Case {"localhost:abc", KNOWN, 403},
             Case {"localhost.example", KNOWN, 403, "/"},
             Case {"localhost", "Origin: null\r\nAuthorization: Bearer swordfish\r\n", 403},
             Case {"localhost", "Origin:\r\nAuthorization: Bearer swordfish\r\n", 403},
             Case {"localhost", "Origin: http://localhost.example\r\nAuthorization: Bearer swordfish\r\n", 403},
             Case {"localhost", "Origin: http://localhost@example.com\r\nAuthorization: Bearer swordfish\r\n", 403},
             Case {"localhost", "Origin: http://[::1]:@example.com\r\nAuthorization: Bearer swordfish\r\n", 403},
             Case {"localhost", "Origin: file://localhost\r\nAuthorization: Bearer swordfish\r\n", 403},
         }) {
        int const before = handler.asked;
        std::string const answer = answer_to(with_body(
            fmt::format("POST {} HTTP/1.1\r\nHost: {}\r\n{}{}{}Mcp-Method: x\r\n", c.path, c.host, c.more, BOTH, NEW),
            request(1, "x", METADATA)));
        EXPECT_TRUE(answer.starts_with(fmt::format("HTTP/1.1 {} ", c.status))) << c.host << " " << c.more << answer;
        EXPECT_EQ(handler.asked - before, c.status == 200);
        EXPECT_EQ(answer.find("the token is wrong") != answer.npos, c.status == 401 && !c.more.empty()) << answer;
    }
}

TEST_F(HttpAssistant, keeps_a_session_and_can_be_asked)
{
    std::string const session = begin_session();
    EXPECT_TRUE(answer_to(post(session, R"({"method":"notifications/initialized"})")).starts_with("HTTP/1.1 202 "));
    EXPECT_TRUE(answer_to(post(session, request(2, "x")))
                    .ends_with(R"({"id":2,"jsonrpc":"2.0","result":{"version":"2025-06-18"}})"));
    EXPECT_TRUE(answer_to(post("", request(2, "x"))).starts_with("HTTP/1.1 400 "));

    LoopbackClient client(server->port());
    client.send(post(session, request(3, "ask")));
    std::string const question = client.read("\n\n");
    EXPECT_NE(question.find("text/event-stream"), question.npos);
    EXPECT_TRUE(question.ends_with("\r\n\r\nevent: message\ndata: "
                                   R"({"id":1,"jsonrpc":"2.0","method":"question","params":null})"
                                   "\n\n"));
    EXPECT_TRUE(answer_to(post(session, R"({"id":1,"result":"yes"})")).starts_with("HTTP/1.1 202 "));
    EXPECT_EQ(client.read(), "event: message\ndata: {\"id\":3,\"jsonrpc\":\"2.0\",\"result\":\"yes\"}\n\n");

    std::string const both = answer_to(post(session, fmt::format("[{},{}]", request(4, "x"), request(5, "x"))));
    EXPECT_NE(both.find(R"(data: {"id":4)"), both.npos);
    EXPECT_NE(both.find(R"(data: {"id":5)"), both.npos);

    std::string const end = fmt::format("DELETE /mcp HTTP/1.1\r\n{}{}{}\r\n", LOCAL, KNOWN, session);
    EXPECT_TRUE(answer_to(end).starts_with("HTTP/1.1 200 "));
    EXPECT_TRUE(answer_to(end).ends_with("Not Found: Session not found"));
}

// What stands between may have let a request pass by what its headers say.
TEST_F(HttpAssistant, is_refused_with_the_codes_of_the_protocol)
{
    std::string const named = std::string(METADATA).insert(1, R"("name":"Größe",)");
    std::string future(METADATA);
    future.replace(future.find("2026"), 4, "2031");
    struct {
        std::string headers;
        std::string body;
        int status;
        int code; // or none
    } const cases[] = {
        {"Mcp-Method: x\r\n", request(1, "x", METADATA), 200, 0},
        {"", request(1, "x", METADATA), 400, error_code::HEADER_MISMATCH},
        {"Mcp-Method: X\r\n", request(1, "x", METADATA), 400, error_code::HEADER_MISMATCH},
        {"Mcp-Method: x\r\n", request(1, "x", future), 400, error_code::HEADER_MISMATCH},
        {"Mcp-Method: x\r\n", request(1, "x"), 400, error_code::INVALID_PARAMS},
        {"Mcp-Method: missing\r\n", request(1, "missing", METADATA), 404, error_code::METHOD_NOT_FOUND},
        {"Mcp-Method: initialize\r\n", request(1, "initialize", METADATA), 200, 0}, // as any other method
        {"Mcp-Method: tools/call\r\nMcp-Name: =?base64?R3LDtsOfZQ==?=\r\n", request(1, "tools/call", named), 200, 0},
        {"Mcp-Method: tools/call\r\n", request(1, "tools/call", named), 400, error_code::HEADER_MISMATCH},
        {"", "{", 400, error_code::PARSE},
    };
    for (auto const& [headers, body, status, code] : cases) {
        std::string const answer = answer_to(post(std::string(NEW) + headers, body));
        EXPECT_TRUE(answer.starts_with(fmt::format("HTTP/1.1 {} ", status))) << headers << body << answer;
        EXPECT_EQ(code != 0, answer.find(fmt::format("\"code\":{}", code)) != answer.npos) << answer;
    }
    std::string const unknown = "MCP-Protocol-Version: 2031-07-28\r\nMcp-Method: x\r\n";
    std::string const answer = answer_to(post(unknown, request(1, "x", future)));
    EXPECT_TRUE(answer.starts_with("HTTP/1.1 400 ") && answer.find("\"code\":-32022") != answer.npos) << answer;
    EXPECT_TRUE(answer_to(post("", request(1, "x", METADATA))).starts_with("HTTP/1.1 400 "));
    EXPECT_TRUE(answer_to(post("MCP-Protocol-Version: 1999-01-01\r\n" + begin_session(), request(1, "x")))
                    .starts_with("HTTP/1.1 400 "));
}

TEST_F(HttpAssistant, cancels_a_request_by_going_away)
{
    leave_during(post(fmt::format("{}Mcp-Method: wait\r\n", NEW), request(1, "wait", METADATA)));
    EXPECT_EQ(handler.cancelled.get_future().wait_for(10s), std::future_status::ready);
}

TEST_F(HttpAssistant, loses_its_session_only_when_it_has_left)
{
    server = start(500ms);
    serving = std::jthread([this](std::stop_token stop) { server->serve(stop); });
    std::string const listening = begin_session();
    LoopbackClient listener(server->port());
    listener.send(fmt::format("GET /mcp HTTP/1.1\r\n{}{}{}Accept: text/event-stream\r\n\r\n", LOCAL, KNOWN, listening));
    EXPECT_TRUE(listener.read("\r\n\r\n").starts_with("HTTP/1.1 200 "));
    std::string const gone = begin_session();
    leave_during(post(gone, request(2, "wait")));
    EXPECT_EQ(handler.cancelled.get_future().wait_for(10s), std::future_status::ready);
    EXPECT_TRUE(answer_to(post(gone, request(2, "x"))).starts_with("HTTP/1.1 404 "));
    EXPECT_TRUE(answer_to(post(listening, request(2, "x"))).starts_with("HTTP/1.1 200 "));
    answer_to(fmt::format("POST /mcp HTTP/1.1\r\n{}Authorization: Bearer guess\r\n\r\n", LOCAL));
    for (int tries = 0; tries < 500 && guesses == 0; ++tries)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(guesses, 1u);
    serving = {};
    server.reset();
    EXPECT_TRUE(listener.is_cut_off());
}
