#pragma once

#include "mcp/protocol/session.h"

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::mcp {

// What "tools/call" answers. Before that the client may be asked: for the user's consent, for an answer by its model,
// or to send the user to the locked vault. A tool that fails still answers, so that the assistant reads why.
Outcome answer_tool_call(daemon::DaemonRuntimeState&, Request const&);

} // namespace vembra::mcp
