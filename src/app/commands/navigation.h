#pragma once

#include "base/result.h"
#include "connectors/kind.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::daemon {
class DaemonRuntimeState;
}
namespace vembra::records {
class RecordTable;
}

namespace vembra::app {

class Shell;

// What the page is asked to open.
struct VembraNavigationPayload {
    std::string uri;
    std::string route;
    std::optional<std::string> vault_id;
    std::optional<std::string> decision_id;
    std::optional<std::string> meeting_id;
    std::optional<std::string> project_name;
    std::optional<std::string> title;
    std::optional<std::string> category;

    static records::RecordTable const& record();
};

// What a sign-in in the browser has connected.
struct ConnectedService {
    connectors::ConnectorKind kind = connectors::ConnectorKind::Github;
    connectors::ConnectorKind provider = kind;
    bool configured = true;

    static records::RecordTable const& record();
};

inline constexpr std::string_view NAVIGATE = "vembra://navigate";

// Brings the window up and lets its page open what a link names. The page asks before it imports anything or leaves the
// vault: any web site can hold such a link. Never for the main thread, since it reads the database.
Result<void> follow_link(daemon::DaemonRuntimeState&, Shell&, std::string const& link);

} // namespace vembra::app
