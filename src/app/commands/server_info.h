#pragma once

namespace vembra::commands {
class CommandRegistry;
}

namespace vembra::app {

void add_server_info_command(commands::CommandRegistry&); // what assistants would get

} // namespace vembra::app
