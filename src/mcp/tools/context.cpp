#include "base/path_text.h"
#include "base/text.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "mcp/tools/workspace.h"
#include "resolver/git_changes.h"
#include "rules/privacy.h"
#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using records::DocumentArtifact;
using records::ProjectRecord;
using resolver::git::GitFileDiffStat;

constexpr size_t LISTED_DOCUMENTS = 30;
constexpr size_t LISTED_DECISIONS = 10;
constexpr char NO_PROJECT[] =
    "### No Tracked Project Found\n\n"
    "No active Git repository matching the given project name was found in your tracked workspaces.\n"
    "Make sure you have opened the project folder in VS Code, Cursor, or your terminal so Vembra registers its "
    "workspace root.";

std::string line(std::string_view label, std::optional<std::string> const& value)
{
    return value ? fmt::format("- **{}:** `{}`\n", label, text::collapse_white_space(*value)) : std::string();
}

std::string repository_details(resolver::git::RepositoryInfo const& repository)
{
    std::string text = "\n### Git Repository Details:\n" + line("Current Branch", repository.branch)
        + line("HEAD Commit SHA", repository.head_commit_short);
    if (repository.last_commit_message)
        text +=
            fmt::format("- **Last Commit Message:** {}\n", text::collapse_white_space(*repository.last_commit_message));
    if (repository.staged_message)
        text +=
            fmt::format("- **Staged Commit Message:** {}\n", text::collapse_white_space(*repository.staged_message));
    if (repository.staged_files.empty())
        return text + "- **Staged Changes:** None\n";
    return text
        + fmt::format("- **Staged Changes ({}):** {}\n", repository.staged_files.size(),
            text::join(repository.staged_files, ", "));
}

// The last commits with their files, and what isn't committed yet.
std::string changes_in(resolver::git::ResolverCaches& caches, std::string const& root)
{
    std::string text;
    auto const commits = resolver::git::recent_commits(root, 8);
    if (!commits.empty())
        text += "\n### Recent Commits:\n- " + text::join(commits, "\n- ") + "\n";
    auto const changes = resolver::git::cached_repo_context(caches, root).value_or(std::vector<GitFileDiffStat>());
    if (!changes.empty())
        text += "\n### Changed Since the Last Commit:\n";
    for (GitFileDiffStat const& file : changes)
        text += fmt::format("- {} (+{}/-{})\n", file.file_path, file.lines_added, file.lines_removed);
    return text;
}

std::string documents_of(ToolCall const& call, std::string_view project)
{
    constexpr size_t LOOKED_AT = 1000;
    auto documents = storage::list_document_artifacts(call.daemon.storage(), call.vault, LOOKED_AT)
                         .value_or(std::vector<DocumentArtifact>());
    std::erase_if(documents, [&](DocumentArtifact const& document) {
        return !document.project_name || !text::equals_ignoring_ascii_case(*document.project_name, project);
    });
    if (documents.empty())
        return {};
    std::string text = fmt::format("\n### Ingested Documents for {} ({}):\n", project, documents.size());
    documents.resize(std::min(documents.size(), LISTED_DOCUMENTS));
    for (DocumentArtifact const& document : documents)
        text +=
            text::collapse_white_space(fmt::format("- {} (`{}`)", document.title, document.file_path_or_url)) + "\n";
    return text;
}

std::string decisions_of(ToolCall const& call, std::string const& project)
{
    auto const decisions = storage::list_decisions(call.daemon.storage(), call.vault, project, LISTED_DECISIONS)
                               .value_or(std::vector<records::DecisionOrNote>());
    return decisions.empty() ? "" : "\n### Last Decisions:\n" + numbered_decisions(decisions);
}

// Work without a folder of its own is known by what was decided for it, and by the windows that name it.
std::string known_by_name(ToolCall const& call, std::string const& name)
{
    constexpr size_t MOST_FOUND = 300;
    constexpr size_t LISTED = 5;
    std::string text = decisions_of(call, name) + documents_of(call, name);
    auto const sessions = storage::search_sessions_fts(call.daemon.storage(), call.vault, name, MOST_FOUND, false)
                              .value_or(std::vector<records::ActivitySession>());
    if (std::string const windows = found_sessions(sessions, TimeZone::local(), LISTED, sessions.size() < MOST_FOUND);
        !windows.empty())
        text += fmt::format("\n### Windows That Name It:\n{}", windows);
    return text.empty() ? text : fmt::format("# {}\n{}", text::collapse_white_space(name), text);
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
    if (project == projects.end()) {
        std::string known = wanted ? known_by_name(call, *wanted) : "";
        return ToolAnswer {.text = known.empty() ? NO_PROJECT : std::move(known), .audit_detail = DETAIL};
    }

    std::string text = fmt::format("# Workspace Project: {}\n\n", project->name);
    text += line("Root Directory", project->root_path.value_or("No Root Path"));
    text += line("Git Remote", project->git_remote);
    text += line("Last Branch", project->last_branch);
    text += fmt::format("- **Total Sessions:** {}\n- **Total Duration:** {}\n", project->session_count,
        duration(project->total_duration_seconds));
    if (project->root_path) {
        if (auto const workspace = inspect_project(call.daemon, call.vault, project->name, *project->root_path))
            text += repository_details(workspace->repository)
                + changes_in(call.daemon.resolver_caches(), workspace->repository.root_path);
    }
    text += decisions_of(call, project->name) + documents_of(call, project->name);
    return ToolAnswer {.text = std::move(text), .audit_detail = DETAIL};
}

// The server doesn't see the desktop. It tells what was recorded last and when, and claims nothing about now.
Result<ToolAnswer> get_active_context(ToolCall const& call)
{
    constexpr size_t EARLIER = 5;
    int64_t const now = call.daemon.clock().now_ms();
    auto const sessions =
        storage::list_sessions_overlapping(call.daemon.storage(), call.vault, now - 30 * DAY_MS, now + 1, 2 * EARLIER)
            .value_or(std::vector<records::ActivitySession>());
    if (sessions.empty())
        return ToolAnswer {
            .text = "No window was recorded in the last 30 days.", .audit_detail = "action=inspect_active"};
    records::ActivitySession const& last = sessions.front();
    TimeZone const zone = TimeZone::local();
    std::string text = "# Last Recorded Window\n\n" + line("Application", last.app_name)
        + line("Window Title", last.window_title) + line("Browser URL", last.browser_url)
        + line("Project", last.project_name) + line("Git Branch", last.git_branch);
    text += fmt::format("- **Time:** {} to {}, {} ago\n", start_time(last.start_time, zone),
        start_time(last.end_time + MINUTE_MS / 2, zone).substr(11), duration((now - last.end_time) / SECOND_MS));
    if (std::string const earlier = session_lines({sessions.begin() + 1, sessions.end()}, zone, EARLIER);
        !earlier.empty())
        text += "\n### Before That\n" + earlier;
    return ToolAnswer {.text = std::move(text), .audit_detail = "action=inspect_active"};
}

} // namespace vembra::mcp::tools
