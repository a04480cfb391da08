#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <string>

namespace vembra::commands {

class CommandRegistry;
struct Context;
void add_capture_commands(CommandRegistry&);

// Keeps what the user copied, a picture by the text in it, as a note of the active vault. Gives the note's identifier.
Result<std::string> keep_copied(Context const&, Bytes picture, std::string text);

} // namespace vembra::commands
