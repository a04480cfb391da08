#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::net {

struct HttpHeader {
    std::string name;
    std::string value;
    bool secret = false; // a key or a token: the request then follows no redirect, so that nobody else gets it
};

struct HttpResponse {
    int status = 0;
    std::vector<HttpHeader> headers; // of every answer on the way, the last one's last
    std::string body;

    bool is_success() const { return status >= 200 && status < 300; }
    std::string_view header(std::string_view name) const; // the last one of that name; empty when there is none
};

struct HttpRequest {
    std::string url;
    std::string method = "GET";
    std::vector<HttpHeader> headers;
    std::string body;
    // Of the host, when they were looked up already: only these are connected to then.
    std::vector<std::string> addresses;
    std::chrono::milliseconds connect_limit = std::chrono::seconds(10);
    std::chrono::milliseconds time_limit = std::chrono::seconds(60); // for all of it; 0 is no limit
    std::chrono::seconds stall_limit = std::chrono::seconds(30); // without a single byte; on_body may change it
    uint64_t most_bytes = 64 << 20; // of the answer
    std::function<void(HttpResponse const&)> on_head; // hears the headers of a successful answer before its body
    // Takes the body of a successful answer piece by piece instead of HttpResponse::body. Its error ends the request.
    std::function<Result<void>(ByteView)> on_body;
};

std::string status_text(int status); // "404 Not Found"

// How the program speaks to other machines. An answer with any status is a success here; an error is a request that got
// none: ErrorCode::Network, Cancelled, TooLarge, or what on_body said. No message holds the address, which may hold a
// key.
class HttpClient {
public:
    virtual ~HttpClient() = default;
    virtual Result<HttpResponse> send(HttpRequest const&, std::stop_token = {}) = 0;
};

// One client serves all threads and keeps connections open for the next request.
std::shared_ptr<HttpClient> make_http_client();

} // namespace vembra::net
