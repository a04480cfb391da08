#pragma once

#include "app/shell/ask_key.h"

#include <filesystem>

namespace vembra::app {

// Plasma starts a program's action at a key, whatever the program itself does.
AskKey plasma_ask_key();
Result<void> set_plasma_ask_key(std::filesystem::path const& program);

} // namespace vembra::app
