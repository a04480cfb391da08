#pragma once

#include "meetings/note.h"
#include "storage/storage.h"

namespace vembra::vector {
class Embedder;
}

namespace vembra::meetings {

// A meeting whose note is to be written.
struct EndedMeeting {
    VaultId vault;
    std::string id;
    std::string notes; // the user's own, as they were typed
    std::optional<std::string> project_id; // that the user chose
    int64_t ended_at_ms = 0;
};

// Writes the note of a meeting with its decisions and open ends, and ends the meeting. Doing it again replaces what was
// written before.
Result<void> synthesize_meeting(
    storage::Storage&, vector::Embedder&, EndedMeeting const&, TimeZone const& = TimeZone::local());

// Somebody who takes a while and reads it better; nothing when they can't.
using Reader = std::function<std::optional<Outcome>(Conversation const&)>;

// Replaces the note by what a reader makes of the meeting; false when that is nothing. ErrorCode::Busy when the user
// has changed the meeting meanwhile. Open ends stay once one of them is done.
Result<bool> read_again(storage::Storage&, vector::Embedder&, EndedMeeting const&, Reader const&);

} // namespace vembra::meetings
