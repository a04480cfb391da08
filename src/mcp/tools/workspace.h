#pragma once

#include "mcp/tools/tool.h"
#include "records/activity.h"
#include "records/projects.h"
#include "resolver/git.h"

#include <optional>
#include <string>
#include <vector>

// What the projects that the memory knows look like now.
namespace vembra::mcp::tools {

struct Workspace {
    std::string project_name;
    resolver::git::RepositoryInfo repository;
};

// The repository of a known project, whose row is refreshed on the way. Nothing where there is none.
std::optional<Workspace> inspect_project(
    daemon::DaemonRuntimeState&, VaultId const&, std::string const& project_name, std::string const& root_path);

// The same for a project's name or folder, or without one for where the user worked last. Only what the memory knows is
// looked at: an assistant can't have other folders read.
std::optional<Workspace> find_workspace(
    daemon::DaemonRuntimeState&, VaultId const&, std::optional<std::string> const& name_or_folder);

std::vector<records::ProjectRecord> known_projects(daemon::DaemonRuntimeState&, VaultId const&);

// What the user did last, in one project or in all; a blank name is none.
std::vector<records::WorkAction> work_actions(ToolCall const&, std::optional<std::string> const& project, size_t most);

} // namespace vembra::mcp::tools
