#include "storage/activity/sessions.h"

#include "base/text.h"
#include "records/record.h"
#include "storage/activity/projects.h"
#include "storage/databases/record_rows.h"

#include <algorithm>

namespace vembra::storage {

static Result<std::optional<std::string>> find_or_make_project(
    Connection& db, VaultId const& vault, ActivitySession const& session)
{
    if (!session.project_name)
        return std::optional<std::string>();
    std::string id = TRY(upsert_project_by_name(db, vault,
        {.name = *session.project_name,
            .origin_device_id = session.origin_device_id,
            .hlc_timestamp = session.hlc_timestamp,
            .root_path = session.workspace_path,
            .last_branch = session.git_branch,
            .time_ms = session.start_time}));
    return id.empty() ? std::nullopt : std::optional(std::move(id));
}

Result<void> write_activity_session(Connection& db, ColumnCipher const& cipher, ActivitySession const& session)
{
    auto const project_id = TRY(find_or_make_project(db, cipher.vault(), session));
    int64_t const row = TRY(upsert(db, cipher, session));
    TRY(db.run("UPDATE activity_sessions SET project_id = ?1 WHERE rowid = ?2", project_id, row));
    return write_session_text(db, row, session);
}

Result<void> write_session_text(Connection& db, int64_t row, ActivitySession const& session)
{
    TRY(db.run("REPLACE INTO session_fts (rowid, id, window_title, app_name, app_category, project_name, file_path, "
               "workspace_path, git_branch, staged_commit_message, programming_language, url_domain, browser_url) "
               "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13)",
        row, session.id, session.window_title, session.app_name, name_of(session.app_category), session.project_name,
        session.file_path, session.workspace_path, session.git_branch, session.staged_commit_message,
        session.programming_language, session.url_domain, session.browser_url));
    return {};
}

Result<void> save_activity_session(Storage& storage, ActivitySession const& session)
{
    return storage.write(VaultId(session.vault_id),
        [&](Connection& db, ColumnCipher const& cipher) { return write_activity_session(db, cipher, session); });
}

Result<void> update_session_timing(Storage& storage, VaultId const& vault, std::string_view id, int64_t end_time,
    int64_t duration_seconds, int64_t idle_seconds)
{
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        TRY(db.run("UPDATE activity_sessions SET end_time = ?2, duration_seconds = ?3, idle_seconds = ?4, "
                   "hlc_timestamp = ?5 WHERE id = ?1 AND end_time <= ?2 "
                   "AND (end_time <> ?2 OR duration_seconds <> ?3 OR idle_seconds <> ?4)",
            id, end_time, duration_seconds, idle_seconds, TRY(db.stamp())));
        return {};
    });
}

Result<std::optional<ActivitySession>> find_last_session_of_project(
    Storage& storage, VaultId const& vault, std::string_view project_name, int64_t before_ms)
{
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) {
        return load_first<ActivitySession>(db, &cipher,
            "WHERE vault_id = ?1 AND project_name = ?2 AND end_time < ?3 ORDER BY end_time DESC LIMIT 1", vault.text(),
            project_name, before_ms);
    });
}

Result<std::vector<ActivitySession>> list_sessions_overlapping(
    Storage& storage, VaultId const& vault, int64_t start_ms, int64_t end_ms, size_t limit)
{
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) {
        return load<ActivitySession>(db, &cipher,
            "WHERE vault_id = ?1 AND start_time <= ?3 AND (start_time >= ?2 OR end_time >= ?2) "
            "ORDER BY start_time DESC LIMIT ?4",
            vault.text(), start_ms, end_ms, limit);
    });
}

Result<int64_t> seconds_of_project(
    Storage& storage, VaultId const& vault, std::string_view project_name, int64_t start_ms, int64_t end_ms)
{
    return storage.read(vault, [&](Connection& db) -> Result<int64_t> {
        int64_t seconds = 0;
        TRY(db.each(
            "SELECT project_name, start_time, end_time, duration_seconds FROM activity_sessions "
            "WHERE vault_id = ?1 AND project_name IS NOT NULL AND start_time < ?3 AND end_time > ?2",
            [&](Row const& row) {
                if (text::folded(text::trim(row.text(0))) != text::folded(text::trim(project_name)))
                    return;
                int64_t const begin = row.integer(1), end = row.integer(2);
                int64_t const inside = std::min(end, end_ms) - std::max(begin, start_ms);
                seconds += row.integer(3) * inside / std::max<int64_t>(end - begin, 1);
            },
            vault.text(), start_ms, end_ms));
        return seconds;
    });
}

Result<std::vector<ActivitySession>> list_sessions_of_day(Connection& db, ColumnCipher const& cipher, int64_t start_ms)
{
    // Each half has an index, which one condition for both would not use.
    return load<ActivitySession>(db, &cipher,
        "WHERE rowid IN (SELECT rowid FROM activity_sessions WHERE vault_id = ?1 AND start_time >= ?2 "
        "UNION SELECT rowid FROM activity_sessions WHERE vault_id = ?1 AND end_time >= ?2) AND start_time < ?3 "
        "ORDER BY start_time DESC",
        cipher.vault().text(), start_ms, TimeZone::local().start_of_day(start_ms, 1));
}

Result<std::optional<ActivitySession>> get_activity_session(
    Connection& db, ColumnCipher const& cipher, std::string_view id)
{
    return load_first<ActivitySession>(db, &cipher, "WHERE id = ?1 AND vault_id = ?2", id, cipher.vault().text());
}

} // namespace vembra::storage
