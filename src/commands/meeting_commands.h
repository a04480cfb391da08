#pragma once

namespace vembra::commands {

class CommandRegistry;

// Meetings: writing one down, and what is kept of earlier ones.
void add_meeting_commands(CommandRegistry&);

} // namespace vembra::commands
