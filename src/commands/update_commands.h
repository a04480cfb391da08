#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_update_commands(CommandRegistry&);

} // namespace vembra::commands
