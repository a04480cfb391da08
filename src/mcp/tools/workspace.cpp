#include "mcp/tools/workspace.h"

#include "base/path_text.h"
#include "base/text.h"
#include "daemon/capture/focus.h"
#include "daemon/runtime/runtime_state.h"
#include "rules/privacy.h"
#include "storage/activity/projects.h"
#include "storage/activity/work_actions.h"

#include <algorithm>

namespace vembra::mcp::tools {

using records::ActivitySession;
using records::ProjectRecord;

std::vector<ProjectRecord> known_projects(daemon::DaemonRuntimeState& daemon, VaultId const& vault)
{
    return daemon.storage().read(vault, storage::list_projects).value_or(std::vector<ProjectRecord>());
}

std::optional<Workspace> inspect_project(daemon::DaemonRuntimeState& daemon, VaultId const& vault,
    std::string const& project_name, std::string const& root_path)
{
    if (rules::is_file_blocked(
            path_of_text(root_path) / "")) // what is kept of it may stay, but nothing new is looked at
        return std::nullopt;
    auto repository = resolver::git::inspect_repository(daemon.resolver_caches(), root_path);
    if (!repository)
        return std::nullopt;
    daemon.upsert_project_git_metadata(project_name, root_path, vault);
    return Workspace {project_name, std::move(*repository)};
}

std::optional<Workspace> find_workspace(
    daemon::DaemonRuntimeState& daemon, VaultId const& vault, std::optional<std::string> const& name_or_folder)
{
    std::string_view const wanted = text::trim(name_or_folder ? *name_or_folder : std::string_view());
    if (wanted.empty()) {
        auto const sessions = daemon::load_today_sessions(daemon, vault);
        auto const latest = std::ranges::find_if(sessions, [](ActivitySession const& session) {
            return session.workspace_path.has_value() && session.project_name.has_value();
        });
        if (latest != sessions.end())
            return inspect_project(daemon, vault, *latest->project_name, *latest->workspace_path);
    }
    for (ProjectRecord const& project : known_projects(daemon, vault)) {
        if (project.root_path
            && (wanted.empty() || *project.root_path == wanted
                || text::equals_ignoring_ascii_case(project.name, wanted)))
            return inspect_project(daemon, vault, project.name, *project.root_path);
    }
    return std::nullopt;
}

std::vector<records::WorkAction> work_actions(
    ToolCall const& call, std::optional<std::string> const& project, size_t most)
{
    std::string_view const wanted = text::trim(project ? *project : std::string_view());
    storage::Storage& storage = call.daemon.storage();
    auto actions = wanted.empty()
        ? storage::list_work_actions(storage, call.vault, std::nullopt, most)
        : storage.read(call.vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
              return storage::list_project_work_actions(db, cipher, wanted, most);
          });
    return std::move(actions).value_or(std::vector<records::WorkAction>());
}

} // namespace vembra::mcp::tools
