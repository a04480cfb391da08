#pragma once

#include "base/result.h"

namespace vembra::storage {

class Storage;

namespace sync {

// The tombstones of earlier versions hold the names of people and projects. Once, these go. Whatever such a version was
// told by others that keep no names any more, and couldn't follow, is deleted now.
Result<void> take_names_out_of_tombstones(Storage&);

} // namespace sync
} // namespace vembra::storage
