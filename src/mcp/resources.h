#pragma once

#include "mcp/protocol/message.h"
#include "mcp/tools/tool.h"

#include <string>

namespace vembra::mcp {

// What "resources/read" answers. A query in the address changes nothing: only the open vault is read.
Answer read_resource(daemon::DaemonRuntimeState&, std::string const& uri, tools::Caller = {});

} // namespace vembra::mcp
