#include "base/log.h"
#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "graph/entities.h"
#include "rules/privacy.h"
#include "storage/activity/projects.h"

#include <array>

namespace vembra::daemon {

static constexpr std::string_view TARGET = "daemon_state";

// The project's row lies in the personal vault, its entity in the knowledge graph of the given one.
static bool store_project(storage::Storage& storage, storage::ProjectSighting const& project, std::string const& vault)
{
    auto const row = storage::upsert_personal_project(storage, project);
    if (!row)
        log::warn(TARGET, "Failed to upsert project git metadata: {}", row.error().message);
    records::KgEntity const entity {
        .entity_id = "proj:" + text::lower(project.name),
        .vault_id = vault,
        .canonical_name = std::string(project.name),
        .entity_type = "Project",
        .summary = "Project repository: " + project.root_path.value_or(""),
        .created_at_ms = project.time_ms,
        .updated_at_ms = project.time_ms,
    };
    auto const known = graph::upsert_kg_entities(storage, {&entity, 1});
    if (!known)
        log::warn(TARGET, "A project is missing from the knowledge graph: {}", known.error().message);
    return row && known;
}

void DaemonRuntimeState::upsert_project_git_metadata(
    std::string const& project_name, std::filesystem::path const& workspace_path, VaultId const& vault)
{
    if (rules::is_name_blocked(project_name) || rules::is_file_blocked(workspace_path / ""))
        return;
    std::error_code error;
    if (std::filesystem::is_directory(workspace_path, error)) // windows that name the project are in that folder
        m_resolver_caches.workspace_names.put(project_name, workspace_path, std::chrono::steady_clock::now());
    storage::ProjectSighting project {
        .name = project_name, .root_path = text::repaired(workspace_path.native()), .time_ms = m_clock.now_ms()};
    if (auto const repository = resolver::git::inspect_repository(m_resolver_caches, workspace_path)) {
        if (repository->remote_url && !rules::is_url_blocked(*repository->remote_url))
            project.git_remote = repository->remote_url;
        project.last_branch = repository->branch;
    }

    // Thousands of files may come from one folder at once.
    constexpr int64_t NOTED_FOR_NS = 15 * SECOND_MS * 1'000'000;
    std::string const note = text::join(std::array {vault.text(), project_name, *project.root_path,
                                            project.git_remote.value_or(""), project.last_branch.value_or("")},
        "\n");
    int64_t const now = m_clock.monotonic_ns();
    {
        std::lock_guard const lock(m_noted_projects_mutex);
        int64_t const* noted_at = m_noted_projects.peek(note);
        if (noted_at && now - *noted_at < NOTED_FOR_NS)
            return;
    }
    if (store_project(*m_storage, project, vault.text())) {
        std::lock_guard const lock(m_noted_projects_mutex);
        m_noted_projects.put(note, now);
    }
}

} // namespace vembra::daemon
