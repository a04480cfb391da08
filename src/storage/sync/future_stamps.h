#pragma once

#include "base/result.h"

namespace vembra::storage {

class Storage;

namespace sync {

// A clock that was days ahead has left stamps that the user's other computers refuse until that time has come, and that
// no change made since would win over. Once it is right again, these stamps move to right behind the others, in their
// own order, and what they stand on is sent once more. Costs nothing where there are none.
Result<void> bring_back_future_stamps(Storage&);

} // namespace sync
} // namespace vembra::storage
