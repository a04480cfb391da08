#pragma once

namespace vembra::commands {

class CommandRegistry;
void add_capture_commands(CommandRegistry&);

} // namespace vembra::commands
