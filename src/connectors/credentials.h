#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "connectors/kind.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace vembra {
class Clock;
}
namespace vembra::records {
class RecordTable;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::connectors {

// What opens a service, and which part of it the user works in. One that was typed by hand may be a token alone.
struct ConnectorOAuthBundle {
    std::string access_token;
    std::optional<std::string> refresh_token;
    std::optional<int64_t> expires_at_unix;
    std::optional<int64_t> expires_in; // seconds, as the service said it
    std::optional<std::string> workspace_url;
    std::optional<std::string> workspace_name;
    std::optional<std::string> cloud_id; // of Jira

    ConnectorOAuthBundle() = default;
    ConnectorOAuthBundle(ConnectorOAuthBundle&&) = default;
    ConnectorOAuthBundle& operator=(ConnectorOAuthBundle&&) = default;
    ~ConnectorOAuthBundle();

    void settle_expiry(Clock const&); // tells when it ends, where only its length is known
    static records::RecordTable const& record();
};

// They lie sealed in the settings, one for each kind. A blank secret is none.
Result<void> store_connector_secret(storage::Storage&, ConnectorKind, std::string_view secret);
Result<void> forget_connector_secret(storage::Storage&, ConnectorKind);
Result<std::optional<ConnectorOAuthBundle>> load_oauth_bundle(storage::Storage&, ConnectorKind);

// What the browser's clipper shows to be let in. Pairing makes a new one; the one before it ends.
Result<std::string> pair_clipper(storage::Storage&);
Result<std::optional<SecretBytes>> clipper_token(storage::Storage&);

// "owner/repo"
Result<std::pair<std::string, std::string>> parse_github_repo(std::string_view);
// The address without slashes at its end. Only https, and never this machine: the token goes there.
Result<std::string> validate_jira_workspace_url(std::string_view);

std::string_view blank_if_missing(std::optional<std::string> const&); // trimmed

} // namespace vembra::connectors
