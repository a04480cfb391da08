#include "net/http_server.h"
#include "support/loopback_client.h"

#include <atomic>
#include <fcntl.h>
#include <fmt/format.h>
#include <future>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

using namespace vembra;
using namespace vembra::net;
using namespace std::chrono_literals;
using test::LoopbackClient;

namespace {

// Answers with what it was asked, unless the path says otherwise.
struct Site : ::testing::Test {
    std::atomic<int> asked = 0;
    std::promise<std::shared_ptr<Responder>> kept; // the request to /keep
    std::unique_ptr<HttpServer> server = start(60s);

    std::unique_ptr<HttpServer> start(std::chrono::milliseconds patience)
    {
        auto started = HttpServer::start({.most_body = 1000,
            .most_connections = 4,
            .patience = patience,
            .caution = 300ms,
            .refuse = [](IncomingRequest const& request) -> std::optional<HttpResponse> {
                if (request.header("Secret") == "swordfish")
                    return std::nullopt;
                return HttpResponse {.status = 401};
            },
            .answer =
                [this](IncomingRequest request, std::shared_ptr<Responder> responder) {
                    ++asked;
                    if (request.path == "/keep")
                        kept.set_value(std::move(responder));
                    else if (request.path != "/forget")
                        responder->answer({.status = 200,
                            .headers = {{"X-Query", request.query}},
                            .body = request.method + " " + request.path + " " + request.body});
                }});
        EXPECT_TRUE(started) << started.error().message;
        return std::move(*started);
    }
};

std::string post(std::string_view path, std::string_view body)
{
    return fmt::format(
        "POST {} HTTP/1.1\r\nsecret: swordfish\r\nSecret: x\r\nContent-Length: {}\r\n\r\n{}", path, body.size(), body);
}

} // namespace

TEST_F(Site, answers_whatever_the_pieces_of_a_request)
{
    std::string const request = post("/a?b=c", "hello");
    LoopbackClient client(server->port());
    for (char const& byte : request)
        client.send({&byte, 1});
    std::string const answer = "HTTP/1.1 200 OK\r\nContent-Length: 13\r\nX-Query: b=c\r\n\r\nPOST /a hello";
    EXPECT_EQ(client.read("hello"), answer);
    client.send(request + request + post("/forget", "") + post("/last", ""));
    EXPECT_EQ(client.read("/last "),
        answer + answer + "HTTP/1.1 500 Internal Server Error\r\nContent-Length: 0\r\n\r\n"
            + "HTTP/1.1 200 OK\r\nContent-Length: 11\r\nX-Query: \r\n\r\nPOST /last ");
}

TEST_F(Site, refuses_what_it_should_not_read)
{
    std::string const secret = "POST / HTTP/1.1\r\nSecret: swordfish\r\n";
    struct {
        std::string request;
        std::string answer;
    } const cases[] = {
        {"POST / HTTP/1.1\r\nContent-Length: 5000000000\r\n\r\n", "401 Unauthorized"},
        {secret + "Content-Length: 1001\r\n\r\n", "413 Payload Too Large"},
        {secret + "Transfer-Encoding: chunked\r\n\r\n3e9\r\n", "413 Payload Too Large"},
        {secret + std::string(20'000, 'x'), "431 Request Header Fields Too Large"},
        {"PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n", "400 Bad Request"},
        {secret + "Content-Length: 1\r\nContent-Length: 2\r\n\r\n12", "400 Bad Request"},
        {std::string("\x16\x03\x01\0\xf4\r\n\r\n", 9), "400 Bad Request"},
    };
    for (auto const& [request, answer] : cases) {
        LoopbackClient client(server->port());
        EXPECT_TRUE(client.send(request));
        std::string const refused = client.read();
        EXPECT_TRUE(refused.starts_with("HTTP/1.1 " + answer)) << request.substr(0, 100);
        EXPECT_NE(refused.find("\r\nConnection: close\r\n"), refused.npos) << refused;
    }
    EXPECT_EQ(asked, 0);
}

TEST_F(Site, whoever_guesses_waits_and_who_was_let_in_does_not)
{
    LoopbackClient known(server->port());
    known.send(post("/", "1"));
    known.read("POST / 1");
    auto const time_of_guess = [&] {
        auto const start = std::chrono::steady_clock::now();
        LoopbackClient client(server->port());
        client.send("POST / HTTP/1.1\r\nSecret: x\r\n\r\n");
        EXPECT_TRUE(client.read("\r\n\r\n").starts_with("HTTP/1.1 401 "));
        return std::chrono::steady_clock::now() - start;
    };
    for (int guess = 0; guess < 11; ++guess)
        time_of_guess();
    EXPECT_GE(time_of_guess(), 300ms);
    auto const start = std::chrono::steady_clock::now();
    known.send(post("/", "2"));
    known.read("POST / 2");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 300ms);
}

TEST_F(Site, cuts_off_clients_that_stall_but_no_idle_stream)
{
    server = start(500ms);
    LoopbackClient listener(server->port());
    listener.send(post("/keep", ""));
    std::shared_ptr<Responder> const stream = kept.get_future().get();
    stream->begin({.status = 200, .body = "one "});
    EXPECT_EQ(listener.read("one "), "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\none ");

    LoopbackClient stalled[] = {
        LoopbackClient(server->port()), LoopbackClient(server->port()), LoopbackClient(server->port())};
    stalled[1].send("POST / HT");
    stalled[2].send("POST / HTTP/1.1\r\nSecret: swordfish\r\nContent-Length: 9\r\n\r\n1");
    for (LoopbackClient& client : stalled)
        EXPECT_TRUE(client.is_cut_off());
    EXPECT_FALSE(stream->gone().stop_requested());
    stream->write("two");
    EXPECT_EQ(listener.read("two"), "two");

    // Now it reads no more. Who writes waits, and is let go when the server has lost its patience.
    std::string const piece(100'000, 'x');
    size_t written = 0;
    while (!stream->gone().stop_requested() && written < 1'000'000'000) {
        stream->write(piece);
        written += piece.size();
    }
    EXPECT_LT(written, 100'000'000u);
}

TEST_F(Site, strangers_keep_nobody_out)
{
    LoopbackClient known(server->port());
    known.send(post("/a", ""));
    known.read("/a ");
    LoopbackClient strangers[] = {LoopbackClient(server->port()), LoopbackClient(server->port()),
        LoopbackClient(server->port()), LoopbackClient(server->port())};
    strangers[1].send("GET / HTTP/1.1\r\n");
    LoopbackClient client(server->port());
    client.send(post("/b", ""));
    EXPECT_TRUE(client.read("/b ").ends_with("POST /b "));
    EXPECT_TRUE(strangers[0].is_cut_off());
    known.send(post("/c", ""));
    EXPECT_TRUE(known.read("/c ").ends_with("POST /c "));
}

TEST_F(Site, notices_that_a_client_has_gone)
{
    auto client = std::make_unique<LoopbackClient>(server->port());
    client->send(post("/keep", ""));
    std::shared_ptr<Responder> const responder = kept.get_future().get();
    client->send("POST /next"); // what it sent meanwhile doesn't hide its end
    std::promise<void> gone;
    std::stop_callback const notice(responder->gone(), [&] { gone.set_value(); });
    client.reset();
    EXPECT_EQ(gone.get_future().wait_for(10s), std::future_status::ready);
    responder->answer({.status = 200});
}

TEST_F(Site, ends_after_what_it_was_asked)
{
    uint16_t const port = server->port();
    LoopbackClient idle(port);
    LoopbackClient listener(port);
    listener.send(post("/keep", ""));
    std::shared_ptr<Responder> const stream = kept.get_future().get();
    stream->begin({.status = 200});
    listener.read("\r\n\r\n");
    kept = {};
    LoopbackClient client(port);
    client.send(post("/keep", ""));
    std::shared_ptr<Responder> responder = kept.get_future().get();

    auto const end = std::async([&] { server.reset(); });
    EXPECT_TRUE(idle.is_cut_off());
    EXPECT_TRUE(listener.is_cut_off());
    EXPECT_TRUE(stream->gone().stop_requested());
    EXPECT_FALSE(LoopbackClient(port).is_connected());
    responder->answer({.status = 200, .body = "late"});
    EXPECT_TRUE(client.read().ends_with("late"));
    end.wait();
}

TEST_F(Site, programs_that_are_started_get_no_socket)
{
    LoopbackClient client(server->port());
    client.send(post("/a", ""));
    client.read("/a ");
    int sockets = 0;
    for (int file = 0; file < 1024; ++file) {
        struct stat status { };
        if (::fstat(file, &status) != 0 || !S_ISSOCK(status.st_mode))
            continue;
        sockaddr_in name {};
        socklen_t length = sizeof name;
        ::getsockname(file, reinterpret_cast<sockaddr*>(&name), &length);
        if (ntohs(name.sin_port) != server->port())
            continue;
        ++sockets;
        EXPECT_TRUE(::fcntl(file, F_GETFD) & FD_CLOEXEC);
    }
    EXPECT_EQ(sockets, 2); // the one that listens, and the one that is connected
}

TEST_F(Site, says_when_the_port_is_taken)
{
    EXPECT_FALSE(HttpServer::start({.port = server->port()}));
}
