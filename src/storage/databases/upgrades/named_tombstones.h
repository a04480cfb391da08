#pragma once

#include "base/result.h"

namespace vembra::storage {

class Storage;

namespace sync {

// The tombstones of earlier versions hold the names of people and projects. These go, also when somebody went back to
// such a version for a while. What it was told by others that keep no names any more, and couldn't follow, is deleted.
Result<void> take_names_out_of_tombstones(Storage&);

} // namespace sync
} // namespace vembra::storage
