#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "mcp/protocol/session.h"
#include "net/http_server.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace vembra::mcp {

// Serves any number of clients at http://127.0.0.1:PORT/mcp. It answers only programs on this machine that know the
// token, and no page of another site, whatever a browser is made to send.
class HttpTransport {
public:
    struct Options {
        uint16_t port = 0; // 0 takes a free one
        SecretBytes token;
        std::chrono::milliseconds idle_limit = std::chrono::minutes(5); // of a client that listens to no event stream
        std::function<void(size_t)> note_guesses = [](size_t) {}; // requests with a wrong token, some time afterwards
    };
    static Result<std::unique_ptr<HttpTransport>> start(RequestHandler&, Options);
    ~HttpTransport(); // answers first what it was asked

    // Ends sessions that their clients have left, until it is told to stop.
    void serve(std::stop_token = {});
    uint16_t port() const { return m_server->port(); }

private:
    struct Client;
    HttpTransport(RequestHandler&, Options);

    std::optional<net::HttpResponse> refuse(net::IncomingRequest const&);
    void answer(net::IncomingRequest const&, std::shared_ptr<net::Responder>);
    void answer_alone(net::IncomingRequest const&, std::shared_ptr<net::Responder>);
    void begin_session(net::IncomingRequest const&, std::shared_ptr<net::Responder>);
    std::shared_ptr<Client> find_client(std::string_view id, std::stop_token visit, bool for_the_last_time);

    RequestHandler& m_handler;
    Options const m_options;
    std::atomic<size_t> m_guesses = 0;
    std::mutex m_lock;
    std::map<std::string, std::shared_ptr<Client>, std::less<>> m_clients; // by the id of their session
    std::unique_ptr<net::HttpServer> m_server; // ends first
};

} // namespace vembra::mcp
