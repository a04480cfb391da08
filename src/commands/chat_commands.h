#pragma once

namespace vembra::commands {

class CommandRegistry;
void add_chat_commands(CommandRegistry&);

} // namespace vembra::commands
