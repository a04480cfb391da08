#pragma once

#include "net/http_client.h"

#include <functional>
#include <vector>

namespace vembra::test {

// The other side of a request without a network: a function, which may throw nothing and keep what it likes.
struct AnsweringClient : net::HttpClient {
    using Answer = std::function<Result<net::HttpResponse>(net::HttpRequest const&)>;

    explicit AnsweringClient(Answer answer)
        : answer(std::move(answer))
    {
    }
    Result<net::HttpResponse> send(net::HttpRequest const& request, std::stop_token = {}) override
    {
        requests.push_back(request);
        return answer(request);
    }

    Answer answer;
    std::vector<net::HttpRequest> requests;
};

inline std::string_view header_of(net::HttpRequest const& request, std::string_view name)
{
    for (net::HttpHeader const& header : request.headers) {
        if (header.name == name)
            return header.value;
    }
    return {};
}

} // namespace vembra::test
