#pragma once

#include "base/result.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

// Where the browser comes back to after a sign-in: a port of this machine that is open until then.
namespace vembra::auth::pkce {

class BrowserVisits;
struct LoopbackListener {
    uint16_t port = 0;
    std::shared_ptr<BrowserVisits> visits; // the port is open as long as this
};

// At VEMBRA_OAUTH_LOOPBACK_PORT or one of the ports that the providers know; at any other when those are taken.
Result<LoopbackListener> bind_loopback_listener();
Result<LoopbackListener> bind_ephemeral_loopback_listener();
Result<LoopbackListener> bind_loopback_port(uint16_t port); // at this one or not at all
std::string loopback_redirect_uri(LoopbackListener const&); // "http://localhost:14200"

// Both wait for the browser, so they belong on a worker thread. Whatever else asks at the port, and connections on
// which nothing is said, don't end the wait.

// The authorization code. An answer with another state isn't the one that the program asked for: it ends the sign-in.
Result<std::string> run_loopback_receiver(LoopbackListener, std::string_view expected_state, std::stop_token = {},
    std::chrono::milliseconds patience = std::chrono::seconds(120));

// Hands over whatever parameters the browser brings from the account portal, whose web site is named to the user.
// `complete` has to look whether they belong to its sign-in; the browser shows how that ends. ErrorCode::Cancelled says
// that it goes on elsewhere.
using CallbackParameters = std::map<std::string, std::string, std::less<>>;
Result<void> receive_loopback_parameters(LoopbackListener, std::string_view web_site,
    std::function<Result<void>(CallbackParameters const&)> const& complete, std::stop_token = {},
    std::chrono::milliseconds patience = std::chrono::seconds(180));

// The form that a provider's page has the browser send to a path here. One that doesn't bring `expected_state` under
// that name is somebody else's, and the wait goes on.
Result<void> receive_posted_form(LoopbackListener, std::string_view path, std::string_view state_name,
    std::string_view expected_state, std::function<Result<void>(CallbackParameters const&)> const& complete,
    std::stop_token = {}, std::chrono::milliseconds patience = std::chrono::seconds(180));

} // namespace vembra::auth::pkce
