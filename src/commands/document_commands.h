#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_document_commands(CommandRegistry&);

} // namespace vembra::commands
