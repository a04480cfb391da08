#pragma once

#include "base/result.h"

namespace vembra::storage {

class Storage;

// Early versions kept the rows of all vaults in the system database. They move to the vaults' own databases, and leave
// the old place only once each of them has arrived.
Result<void> split_legacy_single_database(Storage&);

// Whether such rows still wait. Nothing may be written into a vault before them that could take their place.
Result<bool> awaits_split(Storage&);

} // namespace vembra::storage
