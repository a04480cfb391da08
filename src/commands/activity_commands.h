#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_activity_commands(CommandRegistry&); // what happened
void add_privacy_commands(CommandRegistry&); // what may be kept

} // namespace vembra::commands
