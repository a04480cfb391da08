#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>
#include <vector>

namespace vembra::storage {
class Storage;
}
namespace vembra::records {
class RecordTable;
}

// Meetings of this installation whose note isn't written yet. A program that is killed leaves them to its next start.
namespace vembra::daemon {

struct UnfinishedMeeting {
    std::string vault_id;
    std::string meeting_id;
    int64_t seen_at_ms = 0; // it went on then

    static records::RecordTable const& record();
};

Result<std::vector<UnfinishedMeeting>> unfinished_meetings(storage::Storage&);
Result<void> note_unfinished(storage::Storage&, UnfinishedMeeting const&); // for the first time, or once more
Result<void> note_finished(storage::Storage&, std::string_view meeting_id);

} // namespace vembra::daemon
