#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_compliance_commands(CommandRegistry&);

} // namespace vembra::commands
