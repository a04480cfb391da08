#pragma once

#include "base/result.h"
#include "platform/synchronised_clock.h"

#include <string_view>

namespace vembra::storage {

class Connection;
class Storage;

namespace sync {

// A clock that was days ahead has left stamps that the user's other computers refuse until that time has come, and that
// no change made since would win over. Once it is right again, these stamps move to right behind the others, in their
// own order, and what they stand on is sent once more. Costs nothing where there are none. A clock that nobody vouches
// for counts as right unless other computers have shown a later time.
Result<void> bring_back_future_stamps(Storage&, bool is_clock_right = platform::is_clock_synchronised());

// Called with the greatest stored stamp and the first one of a write. Where days lie between them the clock may have
// been set ahead just now, and what this write replaces doesn't tell any more where it stood.
Result<void> note_gap_between_stamps(Connection&, std::string_view last, std::string_view next);

} // namespace sync
} // namespace vembra::storage
