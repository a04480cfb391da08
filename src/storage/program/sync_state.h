#pragma once

#include "base/result.h"

#include <optional>
#include <string>

namespace vembra::storage {
class Connection;
}

namespace vembra::storage::sync {

// The greatest clock stamp in a vault's database; nothing when no row has one.
Result<std::optional<std::string>> max_local_hlc(Connection&);

} // namespace vembra::storage::sync
