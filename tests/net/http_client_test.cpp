#include "net/http_client.h"

#include "support/http_server.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::net;

struct HttpClientTest : testing::Test {
    test::HttpServer server;
    std::shared_ptr<HttpClient> client = make_http_client();
};

TEST_F(HttpClientTest, sends_and_receives)
{
    server.set("/echo", {.status = 201, .body = "hello", .headers = "X-Kind: plain\r\n"});
    HttpRequest const request {
        .url = server.url("/echo"), .method = "POST", .headers = {{"X-Ask", "yes"}}, .body = "{}"};
    HttpResponse const response = client->send(request).value();
    EXPECT_EQ(response.status, 201);
    EXPECT_EQ(response.body, "hello");
    EXPECT_EQ(response.header("x-kind"), "plain");
    EXPECT_NE(server.last_request().find("X-Ask: yes"), std::string::npos);
    EXPECT_TRUE(server.last_request().starts_with("POST /echo") && server.last_request().ends_with("\r\n\r\n{}"));

    EXPECT_EQ(client->send({.url = server.url("/absent")}).value().status, 404);
}

TEST_F(HttpClientTest, a_body_can_be_taken_piece_by_piece)
{
    std::string const large(300'000, 'x');
    server.set("/large", {.body = large});
    size_t taken = 0;
    HttpRequest request {.url = server.url("/large")};
    request.on_body = [&](ByteView piece) -> Result<void> {
        taken += piece.size();
        return {};
    };
    EXPECT_EQ(client->send(request).value().body, "");
    EXPECT_EQ(taken, large.size());

    request.on_body = [](ByteView) -> Result<void> { return fail(ErrorCode::Full, "no space"); };
    EXPECT_EQ(client->send(request).error().code, ErrorCode::Full);

    // What an error answer says is no content.
    server.set("/large", {.status = 500, .body = "sorry"});
    EXPECT_EQ(client->send(request).value().body, "sorry");
}

TEST_F(HttpClientTest, an_answer_that_breaks_off_stalls_or_grows_is_an_error)
{
    server.set("/cut", {.body = std::string(1000, 'x'), .cut_after = 500});
    EXPECT_EQ(client->send({.url = server.url("/cut")}).error().code, ErrorCode::Network);

    server.set("/silent", {.silent = true});
    HttpRequest impatient {.url = server.url("/silent"), .time_limit = std::chrono::milliseconds(50)};
    EXPECT_EQ(client->send(impatient).error().code, ErrorCode::Network);
    EXPECT_EQ(client->send({.url = server.url("/silent"), .stall_limit = {}}).error().message, "Nothing came for 0 s");
    std::stop_source stop;
    stop.request_stop();
    EXPECT_EQ(client->send({.url = server.url("/silent")}, stop.get_token()).error().code, ErrorCode::Cancelled);

    server.set("/large", {.body = std::string(1000, 'x')});
    EXPECT_EQ(client->send({.url = server.url("/large"), .most_bytes = 999}).error().code, ErrorCode::TooLarge);
}

TEST_F(HttpClientTest, a_redirect_leads_neither_to_plain_http_nor_a_key_away)
{
    server.set("/other", {.body = "secret place"});
    server.set("/moved", {.status = 302, .headers = "Location: " + server.url("/other") + "\r\n"});
    EXPECT_FALSE(client->send({.url = server.url("/moved")}));
    HttpResponse const response =
        client->send({.url = server.url("/moved"), .headers = {{"Authorization", "Bearer k", true}}}).value();
    EXPECT_EQ(response.status, 302);
    EXPECT_EQ(server.requests(), 2);
    EXPECT_FALSE(client->send({.url = "file:///etc/passwd"}));
}
