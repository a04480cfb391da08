#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::storage {

class Connection;
struct Deletion;

// Who forgets a project means all that belonged to it by then, also what another computer had noted and tells only
// later. So the project has a tombstone of its own, which all computers hear of, and which keeps no name.
inline constexpr std::string_view FORGOTTEN_PROJECT = "project";
Result<void> note_forgotten_project(Connection&, VaultId const&, std::string_view project, Deletion const&);

// When it was forgotten, if a record of this stamp was there before.
Result<std::optional<std::string>> project_forgotten_since(
    Connection&, VaultId const&, std::string_view project, std::string_view stamp, int64_t now_ms);

} // namespace vembra::storage
