#pragma once

namespace vembra::commands {

class CommandRegistry;
void add_session_commands(CommandRegistry&);

} // namespace vembra::commands
