#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_connector_commands(CommandRegistry&);

} // namespace vembra::commands
