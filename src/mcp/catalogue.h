#pragma once

#include "mcp/protocol/versions.h"

#include <span>
#include <string_view>

// What the server announces: tools, resources and prompts, as the protocol lists them.
namespace vembra::mcp {

// Definitions of the named tools, in the catalogue's own order.
Json build_tool_list(std::span<std::string_view const> available);
Json const& resource_list();
Json const& prompt_list();

} // namespace vembra::mcp
