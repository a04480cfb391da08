#pragma once

#include "mcp/protocol/session.h"

#include <memory>

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::mcp {

// Answers the requests of one client.
class McpServerHandler final : public RequestHandler {
public:
    explicit McpServerHandler(std::shared_ptr<daemon::DaemonRuntimeState>);
    Outcome handle_request(Request const&) override;

private:
    Answer read_resource(Request const&);
    Answer get_prompt(Request const&);

    std::shared_ptr<daemon::DaemonRuntimeState> m_daemon;
};

} // namespace vembra::mcp
