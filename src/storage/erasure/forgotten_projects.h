#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::storage {

class Connection;

// Who forgets a project means all that belonged to it by then. What another computer had noted of it, and tells only
// later, is known by that. Nobody keeps the name.
class ForgottenProjects {
public:
    static Result<ForgottenProjects> load(Connection&, VaultId const&);
    Result<void> add(Connection&, VaultId const&, std::string_view project, std::string const& stamp);

    // The stamp of its forgetting, if a record of this stamp was there before.
    std::optional<std::string> covering(
        std::optional<std::string> const& project, std::optional<std::string> const& stamp) const;

private:
    std::map<std::string, std::string> m_stamps; // by marks of their names
};

} // namespace vembra::storage
