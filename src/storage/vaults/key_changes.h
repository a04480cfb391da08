#pragma once

#include "base/result.h"

#include <cstdint>

// Programs keep the keys of their vaults in memory. Whoever replaces a key notes in the database that it sealed that
// there is another one now, so that they look again.
namespace vembra::storage {

class Connection;

Result<int32_t> last_key_change(Connection&); // 0 when there was none; another number for each
Result<void> note_key_change(Connection&);

} // namespace vembra::storage
