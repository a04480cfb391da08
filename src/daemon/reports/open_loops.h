#pragma once

#include "records/vault_id.h"
#include "storage/storage.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::records {
class RecordTable;
}

namespace vembra::daemon {

// Something that the user still owes, from a note or a meeting.
struct OpenLoopItem {
    std::string id;
    std::string title;
    std::string owner;
    std::string source_kind; // "decision" or "meeting"
    std::optional<std::string> project_name;
    int64_t created_at_ms = 0;

    static records::RecordTable const& record();
};
Result<std::vector<OpenLoopItem>> collect_open_loops(storage::Storage&, VaultId const&, size_t limit); // newest first

} // namespace vembra::daemon
