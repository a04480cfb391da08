#pragma once

namespace vembra::commands {

class CommandRegistry;
void add_knowledge_commands(CommandRegistry&);

} // namespace vembra::commands
