#pragma once

#include "base/result.h"
#include "base/time.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

struct LocalPolicy {
    std::string tenant_id;
    std::string document; // JSON
    bool allows_personal_vault = true; // to be the chosen one
};

// The policies of the organisations that this device belongs to: those whose signature and time hold.
Result<std::vector<LocalPolicy>> load_local_policies(storage::Storage&, Clock const&);
// That of the organisation that it is set up with.
Result<std::optional<LocalPolicy>> load_local_policy(storage::Storage&, Clock const&);

} // namespace vembra::enterprise
