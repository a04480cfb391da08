#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_thread_commands(CommandRegistry&); // the list of conversations and their turns

} // namespace vembra::commands
