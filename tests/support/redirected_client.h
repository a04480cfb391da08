#pragma once

#include "net/http_client.h"
#include "net/url.h"
#include "support/http_server.h"

namespace vembra::test {

// Sends every request to one server of this machine, whatever host it is meant for.
class RedirectedClient : public net::HttpClient {
public:
    explicit RedirectedClient(std::string address)
        : m_address(std::move(address))
    {
    }
    explicit RedirectedClient(HttpServer const& server)
        : RedirectedClient(server.url())
    {
    }
    Result<net::HttpResponse> send(net::HttpRequest const& request, std::stop_token stop = {}) override
    {
        net::HttpRequest here = request;
        here.url = m_address + request.url.substr(net::parse_url(request.url)->origin().size());
        return m_client->send(here, stop);
    }

private:
    std::string const m_address;
    std::shared_ptr<net::HttpClient> const m_client = net::make_http_client();
};

} // namespace vembra::test
