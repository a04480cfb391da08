#pragma once

#include <functional>
#include <string_view>
#include <vector>

namespace vembra::app {

// Claims the keys that reach the program whatever has the focus. `on_press` gets the name of the event that the page
// answers. Gives the events whose keys were free. Main thread only.
std::vector<std::string_view> claim_shortcuts(std::function<void(std::string_view event)> on_press);

} // namespace vembra::app
