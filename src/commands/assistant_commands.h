#pragma once

#include <filesystem>

namespace vembra::commands {

class CommandRegistry;

void add_assistant_commands(CommandRegistry&); // other programs that may ask the memory

struct ServerProgram {
    std::filesystem::path path; // where it belongs, be it there or not
    bool installed;
};
ServerProgram locate_mcp_server_binary();

} // namespace vembra::commands
