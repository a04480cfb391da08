#pragma once

namespace vembra::commands {

class CommandRegistry;

// The user may put the memory under a passphrase, and opens it with that.
void add_vault_commands(CommandRegistry&);

} // namespace vembra::commands
