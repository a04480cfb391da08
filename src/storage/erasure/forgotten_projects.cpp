#include "storage/erasure/forgotten_projects.h"

#include "base/text.h"
#include "protocol/hlc.h"
#include "storage/databases/connection.h"
#include "storage/erasure/erasure.h"
#include "storage/erasure/marks.h"

#include <fmt/format.h>

namespace vembra::storage {

static std::string mark_of_project(VaultId const& vault, std::string_view name)
{
    return mark_of(fmt::format("project:{}:{}", vault.text(), text::lower(text::trim(name))));
}

Result<void> note_forgotten_project(
    Connection& db, VaultId const& vault, std::string_view project, Deletion const& deletion)
{
    return write_tombstone(db, vault, FORGOTTEN_PROJECT, mark_of_project(vault, project), deletion);
}

Result<std::optional<std::string>> project_forgotten_since(
    Connection& db, VaultId const& vault, std::string_view project, std::string_view stamp, int64_t now_ms)
{
    if (stamp.empty() || text::trim(project).empty())
        return std::nullopt;
    auto forgotten = TRY(db.first<std::string>("SELECT hlc_timestamp FROM sync_tombstones WHERE entity_id = ?1 "
                                               "AND entity_kind = ?2 AND hlc_timestamp >= ?3",
        mark_of_project(vault, project), FORGOTTEN_PROJECT, stamp));
    if (forgotten && protocol::is_far_future(*forgotten, now_ms)) // by a clock that was wrong then
        forgotten.reset();
    return forgotten;
}

} // namespace vembra::storage
