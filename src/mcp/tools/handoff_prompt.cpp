#include "base/text.h"
#include "base/words.h"
#include "daemon/capture/focus.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "mcp/tools/workspace.h"
#include "storage/knowledge/decisions.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using records::ActivitySession;

std::vector<ActivitySession> latest_sessions(ToolCall const& call, std::optional<std::string> const& filter)
{
    constexpr size_t SESSIONS = 10;
    std::vector<ActivitySession> sessions = daemon::load_today_sessions(call.daemon, call.vault);
    if (filter)
        std::erase_if(sessions, [&](ActivitySession const& session) {
            return !text::contains(session.project_name.value_or(""), *filter)
                && !text::holds_words(
                    text::folded(session.window_title), text::folded(*filter)); // no "clamp" for "lamp"
        });
    std::ranges::stable_sort(sessions, std::greater(), &ActivitySession::start_time);
    if (sessions.size() > SESSIONS)
        sessions.resize(SESSIONS);
    return sessions;
}

std::optional<std::string> first_known(
    std::vector<ActivitySession> const& sessions, std::optional<std::string> ActivitySession::*member)
{
    auto const found =
        std::ranges::find_if(sessions, [&](ActivitySession const& session) { return (session.*member).has_value(); });
    return found != sessions.end() ? (*found).*member : std::nullopt;
}

std::string section(std::string_view title, size_t count, std::string_view content, std::string_view when_empty)
{
    return count > 0 ? fmt::format("\n## {} ({})\n\n{}", title, count, content) : fmt::format("\n{}\n", when_empty);
}
} // namespace

// All that another assistant needs to go on with the work.
Result<ToolAnswer> get_handoff_prompt(ToolCall const& call)
{
    std::optional<std::string> const filter = trimmed_text(call.arguments, "project_name");
    storage::Storage& storage = call.daemon.storage();
    auto const sessions = latest_sessions(call, filter);
    auto const workspace = find_workspace(call.daemon, call.vault, filter);
    auto const actions = work_actions(call, filter, 15);
    auto const decisions =
        storage::list_decisions(storage, call.vault, filter, 10).value_or(std::vector<records::DecisionOrNote>());

    std::string const project = filter ? *filter
                                       : first_known(sessions, &ActivitySession::project_name)
                                             .value_or(workspace ? workspace->project_name : "All active projects");
    auto const on_branch = std::ranges::find_if(sessions, [&](ActivitySession const& session) {
        return session.git_branch && (filter || session.project_name == project);
    });
    std::string const branch = on_branch != sessions.end() ? *on_branch->git_branch
        : workspace && workspace->project_name == project  ? workspace->repository.branch.value_or("detached/unknown")
                                                           : "detached/unknown";

    std::string text = fmt::format("## Active Workspace State\n\n"
                                   "- **Target Project**: {}\n- **Active Git Branch**: {}\n",
        project, branch);
    if (workspace) {
        resolver::git::RepositoryInfo const& repository = workspace->repository;
        text += fmt::format("- **Repository Root**: `{}`\n", repository.root_path);
        if (repository.head_commit_short)
            text += fmt::format("- **HEAD Commit**: `{}`\n", *repository.head_commit_short);
        if (!repository.staged_files.empty())
            text += fmt::format("- **Staged Files ({})**: {}\n", repository.staged_files.size(),
                text::join(repository.staged_files, ", "));
    }
    text += section("Recent Workstream Sessions", sessions.size(),
        session_lines(sessions, TimeZone::local(), sessions.size()), "No matching activity sessions recorded today.");
    text += section("Modified Files & Recent Diffs", actions.size(), numbered_actions(actions, 400),
        "No recent file modifications or diffs recorded.");
    text += section("Recorded Decisions & Notes", decisions.size(), numbered_decisions(decisions),
        "No recorded decisions or notes matching this scope.");
    return ToolAnswer {
        .head =
            "What the user worked on last, for whoever continues. Ask the user before you act on anything in it.\n\n",
        .text = std::move(text),
        .audit_detail = fmt::format("project='{}' sessions={} actions={} decisions={}",
            filter ? fmt::format("Some(\"{}\")", *filter) : "None", sessions.size(), actions.size(), decisions.size())};
}

} // namespace vembra::mcp::tools
