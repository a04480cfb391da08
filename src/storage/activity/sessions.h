#pragma once

#include "records/activity.h"
#include "storage/storage.h"

namespace vembra::storage {

using records::ActivitySession;

// Stores a session with its search entry, and links it to its project, which is made when it is new.
Result<void> save_activity_session(Storage&, ActivitySession const&);
Result<void> write_activity_session(Connection&, ColumnCipher const&, ActivitySession const&);
Result<void> write_session_text(Connection&, int64_t row, ActivitySession const&); // its search entry alone

// How long a stored session has lasted by now. One that is gone stays so.
Result<void> update_session_timing(
    Storage&, VaultId const&, std::string_view id, int64_t end_time, int64_t duration_seconds, int64_t idle_seconds);

// The sessions of a vault that answer a question, best first. With `broaden`, a question that few sessions answer whole
// is also answered in part. Questions with fewer than two letters or digits find nothing.
Result<std::vector<ActivitySession>> search_sessions_fts(
    Storage&, VaultId const&, std::string_view question, size_t limit, bool broaden);

// The sessions of a vault that start or end between two times, the newest first.
Result<std::vector<ActivitySession>> list_sessions_overlapping(
    Storage&, VaultId const&, int64_t start_ms, int64_t end_ms, size_t limit);

// The last one of a project that ended before a time.
Result<std::optional<ActivitySession>> find_last_session_of_project(
    Storage&, VaultId const&, std::string_view project_name, int64_t before_ms);

// How long somebody worked on a project between two times, without the time away. Names are compared in any case.
Result<int64_t> seconds_of_project(
    Storage&, VaultId const&, std::string_view project_name, int64_t start_ms, int64_t end_ms);

// All of the day that begins at a time, the newest first. While the clock was ahead, later ones may have been noted.
Result<std::vector<ActivitySession>> list_sessions_of_day(Connection&, ColumnCipher const&, int64_t start_ms);
Result<std::optional<ActivitySession>> get_activity_session(Connection&, ColumnCipher const&, std::string_view id);

bool session_mentions_phrase(ActivitySession const&, std::string_view phrase); // as whole words, in any case

} // namespace vembra::storage
