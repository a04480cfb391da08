#include "daemon/reports/project_log.h"

#include "base/lists.h"
#include "base/text.h"
#include "resolver/display_title.h"
#include "resolver/git_changes.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::daemon {

using records::GitFileDiffStat;
using records::StandupProjectSummary;

static bool has_text(std::optional<std::string> const& value)
{
    return value && !text::trim(*value).empty();
}

std::string ProjectLog::key_of(records::ActivitySession const& session)
{
    if (has_text(session.project_name))
        return *session.project_name;
    return fmt::format("{} ({})", session.app_name, records::name_of(session.app_category));
}

void ProjectLog::add(records::ActivitySession const& session)
{
    std::string const key = key_of(session);
    StandupProjectSummary& project = m_projects[key];
    project.project_name = key;
    project.duration_seconds += session.duration_seconds;
    m_total_seconds += session.duration_seconds;
    // Sessions come newest first, and the earliest that knows it decides.
    if (has_text(session.git_branch))
        project.git_branch = session.git_branch;
    if (has_text(session.workspace_path))
        project.workspace_path = session.workspace_path;
    std::string title = resolver::window_parser::strip_title_markers(session.window_title);
    if (!title.empty() && project.achievements.size() < m_most_achievements)
        add_new(project.achievements, std::move(title));
    if (has_text(session.file_path))
        add_new(project.touched_files, *session.file_path);
    if (has_text(session.staged_commit_message))
        add_new(project.staged_notes, *session.staged_commit_message);
}

int64_t whole_minutes(int64_t seconds)
{
    return (std::max<int64_t>(seconds, 0) + 59) / 60;
}

std::string changed_file(GitFileDiffStat const& change)
{
    return fmt::format("{} (+{}/-{})", change.file_path, change.lines_added, change.lines_removed);
}

static bool ends_with_path(std::string_view path, std::string_view end)
{
    return path.ends_with(end) && (path.size() == end.size() || path[path.size() - end.size() - 1] == '/');
}

bool is_same_file(std::string_view path, std::string_view other)
{
    std::string const a = text::replace_all(path, "\\", "/");
    std::string const b = text::replace_all(other, "\\", "/");
    return !a.empty() && !b.empty() && (ends_with_path(a, b) || ends_with_path(b, a));
}

static void add_change(StandupProjectSummary& project, GitFileDiffStat const& change)
{
    auto const is_listed = [&](GitFileDiffStat const& other) { return other.file_path == change.file_path; };
    if (std::ranges::none_of(project.working_tree_diffs, is_listed))
        project.working_tree_diffs.push_back(change);
    auto const touched = std::ranges::find_if(
        project.touched_files, [&](std::string const& file) { return is_same_file(file, change.file_path); });
    if (touched != project.touched_files.end())
        *touched = changed_file(change);
    else if (change.lines_added || change.lines_removed)
        add_new(project.touched_files, changed_file(change));
}

void ProjectLog::look_at_repositories(resolver::git::ResolverCaches& caches)
{
    for (auto& [key, project] : m_projects) {
        if (!project.workspace_path)
            continue;
        for (GitFileDiffStat const& change : resolver::git::cached_repo_context(caches, *project.workspace_path)
                                                 .value_or(std::vector<GitFileDiffStat>()))
            add_change(project, change);
        auto repository = resolver::git::inspect_repository(caches, *project.workspace_path);
        if (!repository)
            continue;
        if (!project.git_branch)
            project.git_branch = repository->branch;
        if (has_text(repository->last_commit_message))
            add_new(project.commit_messages, *repository->last_commit_message);
        if (has_text(repository->staged_message))
            add_new(project.staged_notes, *repository->staged_message);
        m_repositories.emplace(key, std::move(*repository));
    }
}

std::vector<StandupProjectSummary> ProjectLog::summaries() const
{
    std::vector<StandupProjectSummary> summaries;
    for (auto const& [key, project] : m_projects)
        summaries.push_back(project);
    return summaries;
}

} // namespace vembra::daemon
