#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_space_commands(CommandRegistry&); // the team spaces of an organisation

} // namespace vembra::commands
