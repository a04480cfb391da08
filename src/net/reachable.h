#pragma once

#include <chrono>
#include <string>

namespace vembra::net {

// Whether somebody takes connections at an address. Nothing is sent.
bool is_reachable(std::string const& url, std::chrono::milliseconds patience);

// Whether the address is one of this machine. A proxy for the outside world knows nothing of those.
bool is_this_machine(std::string const& url);

// Whether another user of this machine would answer there. Any of them can listen where a service is expected.
bool is_of_another_user(std::string const& url);

} // namespace vembra::net
