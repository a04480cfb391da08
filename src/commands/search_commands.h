#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_search_commands(CommandRegistry&);

} // namespace vembra::commands
