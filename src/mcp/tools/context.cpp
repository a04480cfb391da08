#include "base/text.h"
#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/status.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "mcp/tools/workspace.h"
#include "records/record.h"
#include "storage/documents/documents.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using records::DocumentArtifact;
using records::ProjectRecord;

constexpr size_t LISTED_DOCUMENTS = 30;
constexpr char NO_PROJECT[] =
    "### No Tracked Project Found\n\n"
    "No active Git repository matching the given project name was found in your tracked workspaces.\n"
    "Make sure you have opened the project folder in VS Code, Cursor, or your terminal so Vembra registers its "
    "workspace root.";

std::string line(std::string_view label, std::optional<std::string> const& value)
{
    return value ? fmt::format("- **{}:** `{}`\n", label, *value) : std::string();
}

std::string repository_details(resolver::git::RepositoryInfo const& repository)
{
    std::string text = "\n### Git Repository Details:\n" + line("Current Branch", repository.branch)
        + line("HEAD Commit SHA", repository.head_commit_short);
    if (repository.last_commit_message)
        text += fmt::format("- **Last Commit Message:** {}\n", *repository.last_commit_message);
    if (repository.staged_message)
        text += fmt::format("- **Staged Commit Message:** {}\n", *repository.staged_message);
    if (repository.staged_files.empty())
        return text + "- **Staged Changes:** None\n";
    return text
        + fmt::format("- **Staged Changes ({}):** {}\n", repository.staged_files.size(),
            text::join(repository.staged_files, ", "));
}

std::string documents_of(ToolCall const& call, ProjectRecord const& project)
{
    auto documents = storage::list_document_artifacts(call.daemon.storage(), call.vault, LISTED_DOCUMENTS)
                         .value_or(std::vector<DocumentArtifact>());
    std::erase_if(documents, [&](DocumentArtifact const& document) {
        return !document.project_name || !text::equals_ignoring_ascii_case(*document.project_name, project.name);
    });
    if (documents.empty())
        return {};
    std::string text = fmt::format("\n### Ingested Documents for {} ({}):\n", project.name, documents.size());
    for (DocumentArtifact const& document : documents)
        text += fmt::format("- **[{}] {}** (`{}`) — {} chunk(s), artifact_id: `{}`\n", name_of(document.source_kind),
            document.title, document.file_path_or_url, document.chunk_count, document.artifact_id);
    return text;
}
} // namespace

Result<ToolAnswer> get_project_context(ToolCall const& call)
{
    constexpr char DETAIL[] = "action=inspect_project";
    std::optional<std::string> const wanted = trimmed_text(call.arguments, "project_name");
    call.daemon.activity().flush(); // so that the time spent is that of now
    std::vector<ProjectRecord> const projects = known_projects(call.daemon, call.vault);
    auto const project = std::ranges::find_if(projects,
        [&](ProjectRecord const& known) { return !wanted || text::equals_ignoring_ascii_case(known.name, *wanted); });
    if (project == projects.end())
        return ToolAnswer {.text = NO_PROJECT, .audit_detail = DETAIL};

    std::string text = fmt::format("# Workspace Project: {}\n\n", project->name);
    text += line("Root Directory", project->root_path.value_or("No Root Path"));
    text += line("Git Remote", project->git_remote);
    text += line("Last Branch", project->last_branch);
    text += fmt::format("- **Total Sessions:** {}\n- **Total Duration:** {}\n", project->session_count,
        duration(project->total_duration_seconds));
    if (project->root_path) {
        if (auto const workspace = inspect_project(call.daemon, project->name, *project->root_path))
            text += repository_details(workspace->repository);
    }
    text += documents_of(call, *project);
    return ToolAnswer {.text = std::move(text), .audit_detail = DETAIL};
}

Result<ToolAnswer> get_active_context(ToolCall const& call)
{
    daemon::DaemonStatus const status = daemon::status(call.daemon);
    auto const sessions = daemon::load_today_sessions(call.daemon, call.vault);
    std::string text = "# Real-Time Desktop Context\n\n";
    if (sessions.empty()) {
        text += line("Active Application", "None (Idle / Lock Screen)") + line("Window Title", "No Active Window");
    } else {
        records::ActivitySession const& now = sessions.front();
        text += line("Active Application", now.app_name) + line("Window Title", now.window_title);
        text += line("Active Browser URL", now.browser_url);
        text += line("Category", std::string(name_of(now.app_category)));
        text += line("Active Project", now.project_name) + line("Active Git Branch", now.git_branch);
        text += fmt::format("- **Current Session Dwell:** {}\n", duration(now.duration_seconds));
    }
    text += fmt::format("- **User Activity State:** {}\n- **Tracking Paused:** {}\n- **Storage Degraded:** {}\n"
                        "- **Daemon Uptime:** {}s\n",
        status.is_idle ? fmt::format("Idle ({}s inactivity)", status.idle_seconds) : "Active (User Working)",
        status.tracking_paused, status.storage_degraded, status.uptime_seconds);

    auto const blocks = daemon::rebuild_focus_blocks(call.daemon, call.vault);
    if (blocks && !blocks->empty()) {
        records::FocusBlock const& now = blocks->front();
        text += "\n### Current Focus Block Episode:\n" + line("Dominant App", now.dominant_app);
        text += fmt::format("- **Episode Title:** {}\n- **Category:** {}\n- **Episode Duration:** {}\n",
            now.project_name.value_or("General Work"), name_of(now.app_category),
            duration((now.end_time - now.start_time) / 1000));
    }
    return ToolAnswer {.text = std::move(text), .audit_detail = "action=inspect_active"};
}

} // namespace vembra::mcp::tools
