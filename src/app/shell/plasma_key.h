#pragma once

#include "app/shell/ask_key.h"
#include "app/start/instance.h"

#include <filesystem>
#include <functional>

namespace vembra::app {

// Plasma tells a program over the bus that its key was pressed, and starts it first if it must. Starting another one at
// each press would take so long that the first letters went to the window in front.
AskKey plasma_ask_key();
Result<void> set_plasma_ask_key(std::filesystem::path const& folder_of_programs);

// Calls the receiver on the main thread at each press.
void follow_plasma_key(std::function<void(SingleInstanceIpcPayload const&)> receiver);

} // namespace vembra::app
