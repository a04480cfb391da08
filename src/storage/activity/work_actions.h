#pragma once

#include "records/activity.h"
#include "storage/storage.h"

namespace vembra::storage {

using records::WorkAction;

// Stores what the user did. Its session and its document are linked when they are stored in the same database; writing
// the action again once they are there adds the link, and never removes one.
Result<void> insert_work_action(Storage&, WorkAction const&); // an edit that is known already counts once
Result<int64_t> write_work_action(Connection&, ColumnCipher const&, WorkAction);

// Newest first, of one session or of all; at least 1 and at most 100.
Result<std::vector<WorkAction>> list_work_actions(
    Storage&, VaultId const&, std::optional<std::string> const& session_id, size_t limit);

// Those of a time that changed something, newest first. Both ends of the time belong to it.
Result<std::vector<WorkAction>> list_edit_actions_between(
    Connection&, ColumnCipher const&, int64_t start_ms, int64_t end_ms, size_t limit);

// Those that belong to a project, newest first; where none does, those of the latest that mention it.
Result<std::vector<WorkAction>> list_project_work_actions(
    Connection&, ColumnCipher const&, std::string_view project, size_t limit);

} // namespace vembra::storage
