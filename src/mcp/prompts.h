#pragma once

#include "mcp/protocol/message.h"

#include <string>

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::mcp {

// What "prompts/get" answers: one message of the user, with what the memory holds on it.
Answer get_prompt(daemon::DaemonRuntimeState&, std::string const& name, Json const& arguments);

} // namespace vembra::mcp
