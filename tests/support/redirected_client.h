#pragma once

#include "net/http_client.h"
#include "net/url.h"
#include "support/http_server.h"

namespace vembra::test {

// Sends every request to one server of this machine, whatever host it is meant for.
class RedirectedClient : public net::HttpClient {
public:
    explicit RedirectedClient(HttpServer const& server)
        : m_server(server)
    {
    }
    Result<net::HttpResponse> send(net::HttpRequest const& request, std::stop_token stop = {}) override
    {
        net::HttpRequest here = request;
        here.url = m_server.url(net::parse_url(request.url)->path);
        return m_client->send(here, stop);
    }

private:
    HttpServer const& m_server;
    std::shared_ptr<net::HttpClient> const m_client = net::make_http_client();
};

} // namespace vembra::test
