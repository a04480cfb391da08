#include "storage/activity/work_actions.h"

#include "base/text.h"
#include "base/time.h"
#include "records/record.h"
#include "storage/databases/save_records.h"

namespace vembra::storage {

static void drop_unless_stored(Connection& db, std::string_view sql, std::optional<std::string>& id)
{
    auto const found = id ? db.first<int64_t>(sql, *id) : std::optional<int64_t>();
    if (!found || !*found)
        id.reset();
}

Result<int64_t> write_work_action(Connection& db, ColumnCipher const& cipher, WorkAction action)
{
    if (action.diff_patch && action.diff_patch->empty())
        action.diff_patch.reset();
    drop_unless_stored(db, "SELECT 1 FROM activity_sessions WHERE id = ?1", action.session_id);
    drop_unless_stored(db, "SELECT 1 FROM document_artifacts WHERE artifact_id = ?1", action.artifact_id);
    return upsert(db, cipher, action);
}

// "Edited plan.md (+12/-3 lines)", without what follows.
static std::string_view edit_in(std::string_view summary)
{
    return summary.substr(0, summary.find(')'));
}

// Without their places and what stood there, which a repository tells otherwise than a document.
static std::vector<std::string_view> new_lines(std::string_view patch)
{
    std::vector<std::string_view> lines = text::lines(patch);
    std::erase_if(lines, [](std::string_view line) { return !line.starts_with('+'); });
    return lines;
}

// The repository tells of an edit, and so does the document once it is read again.
static Result<bool> is_known_edit(Connection& db, ColumnCipher const& cipher, WorkAction const& action)
{
    constexpr int64_t ONE_EDIT_MS = 10 * MINUTE_MS;
    if (action.action_kind != records::WorkActionKind::EditedFile)
        return false;
    auto const near = TRY(load<WorkAction>(db, &cipher,
        "WHERE vault_id = ?1 AND action_kind = 'edited_file' AND lines_added = ?2 AND lines_removed = ?3 "
        "AND timestamp_ms BETWEEN ?4 AND ?5",
        action.vault_id, action.lines_added, action.lines_removed, action.timestamp_ms - ONE_EDIT_MS,
        action.timestamp_ms + ONE_EDIT_MS));
    return std::ranges::any_of(near, [&](WorkAction const& known) {
        return edit_in(known.summary) == edit_in(action.summary)
            && (!known.diff_patch || !action.diff_patch
                || new_lines(*known.diff_patch) == new_lines(*action.diff_patch));
    });
}

Result<void> insert_work_action(Storage& storage, WorkAction const& action)
{
    return save_records(storage, std::span(&action, 1),
        [](Connection& db, ColumnCipher const& cipher, WorkAction const& action) -> Result<int64_t> {
            return TRY(is_known_edit(db, cipher, action)) ? 0 : write_work_action(db, cipher, action);
        });
}

Result<std::vector<WorkAction>> list_work_actions(
    Storage& storage, VaultId const& vault, std::optional<std::string> const& session_id, size_t limit)
{
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) {
        size_t const most = std::clamp<size_t>(limit, 1, 100);
        if (!session_id)
            return load<WorkAction>(
                db, &cipher, "WHERE vault_id = ?1 ORDER BY timestamp_ms DESC LIMIT ?2", vault.text(), most);
        return load<WorkAction>(db, &cipher,
            "WHERE vault_id = ?1 AND session_id = ?2 ORDER BY timestamp_ms DESC LIMIT ?3", vault.text(), *session_id,
            most);
    });
}

Result<std::vector<WorkAction>> list_edit_actions_between(
    Connection& db, ColumnCipher const& cipher, int64_t start_ms, int64_t end_ms, size_t limit)
{
    return load<WorkAction>(db, &cipher,
        "WHERE vault_id = ?1 AND timestamp_ms >= ?2 AND timestamp_ms <= ?3 "
        "AND (action_kind = 'edited_file' OR lines_added > 0 OR lines_removed > 0) "
        "ORDER BY timestamp_ms DESC LIMIT ?4",
        cipher.vault().text(), start_ms, end_ms, limit);
}

static bool mentions(WorkAction const& action, std::string_view lower_text)
{
    return text::contains(text::lower(action.summary), lower_text)
        || text::contains(text::lower(action.diff_patch.value_or("")), lower_text);
}

Result<std::vector<WorkAction>> list_project_work_actions(
    Connection& db, ColumnCipher const& cipher, std::string_view project, size_t limit)
{
    constexpr size_t FEWEST_LOOKED_THROUGH = 50;
    std::string const& vault = cipher.vault().text();
    std::vector<WorkAction> actions = TRY(load<WorkAction>(db, &cipher,
        "WHERE vault_id = ?1 AND (EXISTS(SELECT 1 FROM document_artifacts a WHERE a.artifact_id = "
        "work_actions.artifact_id AND LOWER(TRIM(a.project_name)) = LOWER(?2)) "
        "OR EXISTS(SELECT 1 FROM activity_sessions s WHERE s.id = work_actions.session_id "
        "AND (LOWER(TRIM(s.project_name)) = LOWER(?2) OR instr(LOWER(s.workspace_path), LOWER(?2))))) "
        "ORDER BY timestamp_ms DESC LIMIT ?3",
        vault, text::trim(project), limit));
    if (!actions.empty())
        return actions;
    std::string const wanted = text::lower(project);
    for (WorkAction& action :
        TRY(load<WorkAction>(db, &cipher, "WHERE vault_id = ?1 ORDER BY timestamp_ms DESC LIMIT ?2", vault,
            std::max(limit, FEWEST_LOOKED_THROUGH)))) {
        if (actions.size() < limit && mentions(action, wanted))
            actions.push_back(std::move(action));
    }
    return actions;
}

} // namespace vembra::storage
