#pragma once

#include <chrono>
#include <stop_token>

namespace vembra {

bool pause(std::stop_token const&, std::chrono::nanoseconds); // false when it was to stop meanwhile

} // namespace vembra
