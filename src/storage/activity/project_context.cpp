#include "storage/activity/project_context.h"

#include "base/text.h"
#include "records/activity.h"
#include "records/documents.h"
#include "storage/databases/record_rows.h"

#include <algorithm>
#include <array>

namespace vembra::storage {

using records::ActivitySession;

static void add_once(std::vector<std::string>& texts, std::string text)
{
    if (!text::trim(text).empty() && std::ranges::find(texts, text) == texts.end())
        texts.push_back(std::move(text));
}

static std::vector<std::string> most_used_apps(std::vector<ActivitySession> const& sessions)
{
    std::vector<std::pair<std::string, int>> uses;
    for (ActivitySession const& session : sessions) {
        auto known = std::ranges::find(uses, session.app_name, &std::pair<std::string, int>::first);
        if (known == uses.end())
            known = uses.insert(uses.end(), {session.app_name, 0});
        ++known->second;
    }
    std::ranges::stable_sort(uses, std::greater(), &std::pair<std::string, int>::second);
    std::vector<std::string> apps;
    for (auto& [app, count] : uses)
        apps.push_back(std::move(app));
    return apps;
}

Result<ProjectActivityContext> query_project_context(
    Connection& db, ColumnCipher const& cipher, std::string_view project_name, size_t most_sessions)
{
    constexpr size_t SESSIONS_WITH_ACTIONS = 5;
    constexpr std::string_view OF_PROJECT = "WHERE vault_id = ?1 AND (project_name = ?2 OR project_id = "
                                            "(SELECT id FROM projects WHERE vault_id = ?1 AND name = ?2)) ";
    std::string const& vault = cipher.vault().text();
    ProjectActivityContext context;
    context.project_name = project_name;
    TRY(db.each(
        "SELECT root_path, git_remote, last_branch FROM projects WHERE vault_id = ?1 AND name = ?2",
        [&](Row const& row) {
            context.root_path = row.get<std::optional<std::string>>(0);
            context.git_remote = row.get<std::optional<std::string>>(1);
            context.last_branch = row.get<std::optional<std::string>>(2);
        },
        vault, project_name));
    if (text::trim(context.root_path.value_or("")).empty()) {
        context.root_path = TRY(db.first<std::string>("SELECT workspace_path FROM activity_sessions "
                + std::string(OF_PROJECT) + "AND TRIM(workspace_path) <> '' ORDER BY start_time DESC LIMIT 1",
            vault, project_name));
    }

    auto const sessions =
        TRY(load<ActivitySession>(db, &cipher, std::string(OF_PROJECT) + "ORDER BY start_time DESC LIMIT ?3", vault,
            project_name, std::clamp<size_t>(most_sessions, 1, 100)));
    context.apps = most_used_apps(sessions);
    context.session_count = sessions.size();
    for (ActivitySession const& session : sessions) {
        add_once(context.window_titles, session.window_title);
        context.total_seconds += std::max<int64_t>(session.duration_seconds, 0);
    }
    for (size_t i = 0; i < std::min(sessions.size(), SESSIONS_WITH_ACTIONS); ++i) {
        for (records::WorkAction& action : TRY(load<records::WorkAction>(
                 db, &cipher, "WHERE session_id = ?1 ORDER BY timestamp_ms DESC LIMIT 5", sessions[i].id)))
            add_once(context.work_summaries, std::move(action.summary));
    }
    // What was worked out about the project itself is no document of it.
    TRY(db.each(
        "SELECT title FROM document_artifacts WHERE vault_id = ?1 AND artifact_id NOT LIKE 'project#%' AND "
        "(project_name = ?2 OR INSTR(LOWER(title), LOWER(?2)) OR INSTR(LOWER(file_path_or_url), LOWER(?2))) "
        "ORDER BY last_accessed_ms DESC LIMIT 10",
        [&](Row const& row) { add_once(context.document_titles, row.get<std::string>(0)); }, vault, project_name));
    return context;
}

} // namespace vembra::storage
