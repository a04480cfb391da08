#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace vembra::daemon {

class DaemonRuntimeState;

namespace sync {

// Brings an archive's records back into their vault, as another device's changes: a record that was changed or deleted
// here since stays so. Gives what people read about it.
Result<std::string> import_vbz_backup(DaemonRuntimeState&, std::string_view path);

} // namespace sync

} // namespace vembra::daemon
