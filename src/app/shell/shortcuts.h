#pragma once

#include <functional>
#include <string_view>

namespace vembra::app {

// Claims the keys that reach the program whatever has the focus. `on_press` gets the name of the event that the page
// answers. Main thread only.
void claim_shortcuts(std::function<void(std::string_view event)> on_press);

} // namespace vembra::app
