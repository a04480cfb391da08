#pragma once

#include "base/result.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>

// Links that begin with "vembra:" come from outside: from web pages, mails and other programs.
namespace vembra::commands {

namespace links {
struct AuthVerify {
    bool operator==(AuthVerify const&) const = default;
};
struct AuthCallback {
    std::optional<std::string> code;
    std::optional<std::string> state;
    std::optional<std::string> error;
    std::optional<std::string> error_description;
    std::optional<std::string> provider;
    bool operator==(AuthCallback const&) const = default;
};
struct VaultImportByok {
    std::string bundle;
    bool operator==(VaultImportByok const&) const = default;
};
struct VaultDecision {
    std::string vault_id;
    std::string decision_id;
    bool operator==(VaultDecision const&) const = default;
};
struct VaultMeeting {
    std::string vault_id;
    std::string meeting_id;
    bool operator==(VaultMeeting const&) const = default;
};
struct Decisions {
    bool operator==(Decisions const&) const = default;
};
struct Tab {
    std::string_view tab; // as the program names it
    bool operator==(Tab const&) const = default;
};
struct Project {
    std::string project_name;
    bool operator==(Project const&) const = default;
};
struct Documents {
    bool operator==(Documents const&) const = default;
};
struct Workstream {
    bool operator==(Workstream const&) const = default;
};
struct Unknown {
    std::string host;
    std::string path;
    bool operator==(Unknown const&) const = default;
};
} // namespace links

using DeepLinkRoute = std::variant<links::AuthVerify, links::AuthCallback, links::VaultImportByok, links::VaultDecision,
    links::VaultMeeting, links::Decisions, links::Tab, links::Project, links::Documents, links::Workstream,
    links::Unknown>;

// What a link asks for. Errors name no more of it than link_for_log() does.
Result<DeepLinkRoute> route_deep_link(std::string_view link);

// Scheme, host and path. What follows may hold sign-in codes and keys.
std::string_view link_for_log(std::string_view link);

} // namespace vembra::commands
