#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_sync_commands(CommandRegistry&);

} // namespace vembra::commands
