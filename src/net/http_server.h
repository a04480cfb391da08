#pragma once

#include "base/result.h"
#include "net/http_client.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::net {

struct IncomingRequest {
    std::string method;
    std::string path; // as it was sent, without the query
    std::string query;
    std::vector<HttpHeader> headers;
    std::string body;
    uint16_t client_port = 0; // with the server's own, this tells which program of this machine asks
    uint16_t server_port = 0;

    std::optional<std::string_view> header(std::string_view name) const; // the first one of that name
};

// Whether a Host header, or the host in an Origin, names this machine. A page from elsewhere that has its name point
// here can't make a browser say so.
bool is_loopback_host(std::string_view);

// Answers one request, from any thread and at any time. A request that has no answer when the last reference goes away
// gets a plain 500.
class Responder {
public:
    class Channel;
    explicit Responder(std::shared_ptr<Channel>);
    ~Responder();
    Responder(Responder const&) = delete;
    Responder& operator=(Responder const&) = delete;

    void answer(HttpResponse);
    // Or a stream, which the last reference ends: its head and first bytes, then more. `write` waits while the client
    // has much to read yet.
    void begin(HttpResponse);
    void write(std::string_view);

    // Asked to stop when nothing more reaches the client: it has everything, or it or the server goes away. What is
    // called then must be quick.
    std::stop_token gone() const;

private:
    std::shared_ptr<Channel> m_channel;
};

// Serves HTTP/1.1 to programs on this machine: at 127.0.0.1 and nowhere else. Clients that send nothing or read nothing
// for long are cut off; a stream may be idle for as long as it likes.
class HttpServer {
public:
    struct Site {
        uint16_t port = 0; // 0 takes a free one
        // Whether browsers are sent to "localhost", which is [::1] to them first. Who listened only there would get
        // what they send.
        bool is_localhost = false;
        size_t most_body = 1 << 20;
        // When there are more, those make room that were never let in. A process has 1024 files by default, and
        // databases need some of them.
        size_t most_connections = 500;
        // How long a client may take for a request, and for the next piece of an answer that it reads.
        std::chrono::milliseconds patience = std::chrono::seconds(60);
        // How long whoever was never let in waits for an answer while somebody guesses: after many a 401 in a minute.
        std::chrono::milliseconds caution = std::chrono::seconds(2);
        // Sees a request before its body is read, and may refuse it. It must not wait.
        std::function<std::optional<HttpResponse>(IncomingRequest const&)> refuse;
        // Runs on the shared pool, for several requests at once.
        std::function<void(IncomingRequest, std::shared_ptr<Responder>)> answer;
    };
    static Result<std::unique_ptr<HttpServer>> start(Site);
    // Takes no more requests and ends all streams; waits until what else was asked is answered.
    ~HttpServer();

    uint16_t port() const;

private:
    class Listener;
    explicit HttpServer(std::unique_ptr<Listener>);
    std::unique_ptr<Listener> m_listener;
};

} // namespace vembra::net
