#pragma once

#include "base/result.h"
#include "connectors/kind.h"

#include <optional>
#include <string>

namespace vembra::connectors {

class Session;

// What the user wants to have in a service, word for word as it was shown.
struct NewItem {
    ConnectorKind service = ConnectorKind::Github;
    std::string title;
    std::string text;
    // Where to, as far as the user said it.
    std::string place; // a repository, a team, a channel, a project or a page
    std::string branches; // "head:base" makes a pull request of it
    std::string site; // of Jira
};

struct CreatedItem {
    std::optional<std::string> address;
    std::string message;
};

// Asks once. ErrorCode::Network leaves open whether the item is there.
Result<CreatedItem> create_item(Session&, NewItem const&);
// Whether the same was written there since then.
Result<std::optional<CreatedItem>> find_created_item(Session&, NewItem const&, int64_t since_ms);

} // namespace vembra::connectors
