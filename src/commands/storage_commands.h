#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_storage_commands(CommandRegistry&);

} // namespace vembra::commands
