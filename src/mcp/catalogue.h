#pragma once

#include "mcp/protocol/versions.h"

// What the server announces: tools, resources and prompts, as the protocol lists them.
namespace vembra::mcp {

Json const& tool_list();
Json const& resource_list();
Json const& prompt_list();

} // namespace vembra::mcp
