#pragma once

#include "mcp/protocol/message.h"
#include "mcp/tools/tool.h"

#include <string>

namespace vembra::mcp {

// What "prompts/get" answers: one message of the user, with what the memory holds on it.
Answer get_prompt(daemon::DaemonRuntimeState&, std::string const& name, Json const& arguments, tools::Caller = {});

} // namespace vembra::mcp
