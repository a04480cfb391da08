#include "auth/loopback_receiver.h"

#include "net/http_server.h"
#include "support/loopback_client.h"

#include <fmt/format.h>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using namespace vembra;
using namespace vembra::auth::pkce;
using namespace std::chrono_literals;
using test::LoopbackClient;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

std::string ask(uint16_t port, std::string_view target, std::string_view more = "", std::string_view method = "GET")
{
    LoopbackClient client(port);
    client.send(
        fmt::format("{} {} HTTP/1.1\r\nHost: localhost:{}\r\nConnection: close\r\n{}\r\n", method, target, port, more));
    return client.read();
}

struct Waiting {
    uint16_t port = 0;
    std::future<Result<std::string>> code;
};

Waiting wait_for_code(std::stop_token stop = {}, std::chrono::milliseconds patience = 60s)
{
    auto listener = bind_ephemeral_loopback_listener();
    EXPECT_TRUE(listener);
    uint16_t const port = listener->port;
    return {port, std::async(std::launch::async, [listener = std::move(*listener), stop, patience]() mutable {
                return run_loopback_receiver(std::move(listener), "expected", stop, patience);
            })};
}

} // namespace

TEST(LoopbackReceiver, what_else_asks_does_not_end_the_wait)
{
    Waiting waiting = wait_for_code();
    LoopbackClient const silent(waiting.port); // as browsers connect before they have anything to say
    {
        LoopbackClient const gone(waiting.port);
    }
    LoopbackClient(waiting.port).send("\x16\x03\x01 nonsense\r\n\r\n");
    struct {
        std::string target;
        std::string more;
        std::string answer;
        std::string method = "GET";
    } const cases[] = {
        {"/favicon.ico", "Sec-Fetch-Dest: image\r\n", "HTTP/1.1 200 OK\r\nContent-Length: 0"},
        {"/apple-touch-icon-precomposed.png", "", "HTTP/1.1 200 OK\r\nContent-Length: 0"},
        {"/callback", "", "HTTP/1.1 400 Bad Request"},
        {"/other?code=c&state=expected", "", "HTTP/1.1 404 Not Found"},
        // What a page can do behind the user's back.
        {"/?error=You+are+in+danger", "Sec-Fetch-Dest: image\r\n", "HTTP/1.1 403 Forbidden"},
        {"/?error=You+are+in+danger", "Sec-Fetch-Dest: iframe\r\n", "HTTP/1.1 403 Forbidden"},
        {"/callback", "Sec-Fetch-Dest: empty\r\n", "HTTP/1.1 403 Forbidden", "POST"},
    };
    for (auto const& c : cases)
        EXPECT_THAT(ask(waiting.port, c.target, c.more, c.method), StartsWith(c.answer)) << c.target;
    LoopbackClient renamed(waiting.port); // a page whose host's name points here now
    renamed.send("GET /?error=e HTTP/1.1\r\nHost: example.com\r\n\r\n");
    EXPECT_THAT(renamed.read(), StartsWith("HTTP/1.1 403"));

    LoopbackClient slow(waiting.port);
    std::string const callback = "GET /?code=a%2Bb+%zz&state=wrong&state=expected HTTP/1.1\r\nHost: localhost\r\n\r\n";
    for (char const& byte : callback)
        slow.send({&byte, 1});
    EXPECT_THAT(slow.read(), HasSubstr("Vembra Authentication Complete"));
    EXPECT_EQ(waiting.code.get(), "a+b %zz");
    EXPECT_FALSE(LoopbackClient(waiting.port).is_connected());
}

// Whoever sees how the browser was started knows the state.
TEST(LoopbackReceiver, another_user_of_the_machine_answers_nothing)
{
    if (::getuid() != 0)
        GTEST_SKIP() << "only root can be somebody else";
    Waiting waiting = wait_for_code();
    std::thread([&] {
        constexpr uid_t NOBODY = 65534;
        ::syscall(SYS_setresuid, NOBODY, NOBODY, NOBODY); // of this thread alone
        EXPECT_THAT(ask(waiting.port, "/?code=theirs&state=expected"), StartsWith("HTTP/1.1 403"));
    }).join();
    EXPECT_THAT(ask(waiting.port, "/?code=ours&state=expected"), StartsWith("HTTP/1.1 200"));
    EXPECT_EQ(waiting.code.get(), "ours");
}

TEST(LoopbackReceiver, the_user_hears_how_the_sign_in_ended)
{
    struct {
        std::string target;
        std::string page;
        std::string error;
        std::string method = "GET";
    } const cases[] = {
        {"/?code=c&state=other", "CSRF state mismatch", "OAuth state mismatch: potential CSRF attack detected"},
        {"/?code=c", "Missing state parameter", "OAuth callback missing state parameter"},
        {"/?state=expected", "Missing code parameter", "OAuth callback missing authorization code"},
        {"/callback?error=access_denied&error_description=%3Cb%3E%27denied%27&state=expected",
            "<p>&lt;b&gt;'denied'</p>", "OAuth provider error: <b>'denied'"},
        {"/?error=access_denied&state=expected", "<p>access_denied</p>", "OAuth provider error: access_denied"},
        {"/?error=Call+0900+123", "Missing state parameter", "OAuth callback missing state parameter"},
        {"/callback", "Only GET callbacks are allowed", "Received non-GET request on loopback listener", "POST"},
    };
    for (auto const& c : cases) {
        Waiting waiting = wait_for_code();
        EXPECT_THAT(ask(waiting.port, c.target, "", c.method), HasSubstr(c.page));
        auto const code = waiting.code.get();
        ASSERT_FALSE(code) << c.target;
        EXPECT_EQ(code.error().message, c.error);
    }
}

TEST(LoopbackReceiver, waits_until_the_user_or_the_program_gives_up)
{
    EXPECT_EQ(wait_for_code({}, 20ms).code.get().error().message,
        "OAuth 2.0 authorization timed out waiting for browser callback");
    std::stop_source stop;
    Waiting waiting = wait_for_code(stop.get_token());
    stop.request_stop();
    EXPECT_EQ(waiting.code.get().error().code, ErrorCode::Cancelled);
}

TEST(LoopbackReceiver, a_port_that_somebody_has_is_left_alone)
{
    ::setenv("VEMBRA_OAUTH_LOOPBACK_PORT", "  15017 ", true);
    auto const first = bind_loopback_listener();
    auto const second = bind_loopback_listener();
    ::unsetenv("VEMBRA_OAUTH_LOOPBACK_PORT");
    ASSERT_TRUE(first && second);
    EXPECT_EQ(loopback_redirect_uri(*first), "http://localhost:15017");
    EXPECT_NE(second->port, 15017);
}

TEST(LoopbackReceiver, the_portal_brings_what_it_likes)
{
    auto listener = bind_ephemeral_loopback_listener();
    uint16_t const port = listener->port;
    CallbackParameters brought;
    auto received = std::async(std::launch::async, [&] {
        return receive_loopback_parameters(
            std::move(*listener), "account.example.org", [&](CallbackParameters const& parameters) -> Result<void> {
                brought = parameters;
                return {};
            });
    });
    EXPECT_THAT(ask(port, "/callback?desktop_state=d&code=b&code=c&=x&flag"),
        HasSubstr("both this desktop app and account.example.org."));
    EXPECT_TRUE(received.get());
    EXPECT_EQ(brought, (CallbackParameters {{"code", "c"}, {"desktop_state", "d"}, {"flag", ""}}));
}
