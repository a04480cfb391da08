#pragma once

// The user's own keys of cloud services. They are stored sealed, and nothing but a request to their service ever holds
// one again.
namespace vembra::commands {

class CommandRegistry;
void add_user_key_commands(CommandRegistry&);

} // namespace vembra::commands
