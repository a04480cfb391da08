#pragma once

#include "base/result.h"
#include "base/time.h"

#include <optional>
#include <string>

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

struct LocalPolicy {
    std::string tenant_id;
    std::string document; // JSON
};

// The policy of the organisation that this device belongs to. Nothing when there is none, or none whose signature and
// time hold.
Result<std::optional<LocalPolicy>> load_local_policy(storage::Storage&, Clock const&);

} // namespace vembra::enterprise
