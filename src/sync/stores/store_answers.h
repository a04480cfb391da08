#pragma once

#include "net/http_client.h"
#include "net/url.h"

#include <chrono>
#include <initializer_list>

namespace vembra::sync {

// For a whole answer; but a segment may be large and the line slow: that may take as long as something moves.
inline constexpr std::chrono::seconds STORE_PATIENCE {30};

// How a store's refusals begin, for whoever reads the message. A number of HTTP follows.
struct StoreWording {
    std::string_view no_answer; // "WebDAV PUT failed: "
    std::string_view refusal; // "WebDAV PUT failed with HTTP "
};

// A successful answer, or one with a status that the caller takes as well. Every other one is an error whose code tells
// what SyncProvider promises. No message holds what the store wrote, which may repeat what it was sent.
Result<net::HttpResponse> taken(
    Result<net::HttpResponse> answer, StoreWording, std::initializer_list<int> also_taken = {});

// The path of an address that the user typed, without slashes at its end and fit to be sent.
std::string path_of_site(net::Url const&);

} // namespace vembra::sync
