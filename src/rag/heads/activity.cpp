#include "rag/heads/activity.h"

#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/ranking.h"
#include "rag/query/intents.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace vembra::rag::heads {

namespace {
using records::ActivitySession;
using records::WorkAction;

constexpr int64_t LATELY_MS = 30 * DAY_MS;
constexpr size_t MOST_EDITS = 50;

// "Edited main.rs (+3/-1 lines)" is about main.rs.
std::string_view edited_file(WorkAction const& action)
{
    constexpr std::string_view EDITED = "Edited ";
    std::string_view const summary = action.summary;
    if (!summary.starts_with(EDITED))
        return text::trim(summary);
    return text::trim(summary.substr(EDITED.size(), summary.find(" (+") - EDITED.size()));
}
} // namespace

RetrievalCandidate candidate_of(ActivitySession const& session)
{
    std::string const place = session.file_path ? *session.file_path : session.browser_url.value_or("");
    RetrievalCandidate candidate {
        .item_id = text::ascii_lower("activitysession:" + session.id),
        .source_kind = "Session",
        .title = fmt::format("{} - {}", session.app_name, session.window_title),
        .file_path_or_url = place,
        .snippet = fmt::format("{} | Window: {} | File/URL: {} | Project: {} | Git: {}", session.app_name,
            session.window_title, place.empty() ? "none" : place, session.project_name.value_or("General"),
            session.git_branch.value_or("none")),
        .project_name = session.project_name,
        .workspace_path = session.workspace_path,
        .git_branch = session.git_branch,
        .timestamp_ms = epoch_ms(session.start_time),
    };
    if (session.git_branch)
        candidate.locator_label = "branch: " + *session.git_branch;
    return candidate;
}

void find_sessions(Search& search)
{
    Question const& question = search.question;
    ScopeDirectives const& scope = question.scope;
    if (!question.is_about_own_work && !question.restricts_time && !scope.activity_only && scope.branch_scopes.empty())
        return;
    size_t const most = 3 * search.top_k;
    std::vector<RetrievalCandidate> found;
    for (ActivitySession const& session : search.vault.read([&](storage::Storage& storage) {
             return storage::sessions::search_sessions_fts(
                 storage, search.vault.vault(), question.search_text, most, true);
         }))
        found.push_back(candidate_of(session));
    search.add(std::move(found));
}

std::vector<RetrievalCandidate> edits_between(Search& search, int64_t start_ms, int64_t end_ms)
{
    auto const actions = search.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::load<WorkAction>(db, &cipher,
            "WHERE vault_id = ?1 AND timestamp_ms >= ?2 AND timestamp_ms < ?3 AND (action_kind = 'edited_file' "
            "OR lines_added > 0 OR lines_removed > 0) ORDER BY timestamp_ms DESC LIMIT ?4",
            cipher.vault().text(), start_ms, end_ms, MOST_EDITS);
    });
    std::vector<RetrievalCandidate> edits;
    std::set<std::string> seen;
    for (WorkAction const& action : actions) {
        std::string_view const file = edited_file(action);
        if (!seen.insert(text::ascii_lower(file)).second)
            continue;
        std::string const lines = fmt::format("+{}/-{} lines", action.lines_added, action.lines_removed);
        RetrievalCandidate& edit = edits.emplace_back(RetrievalCandidate {
            .item_id = text::ascii_lower("workaction:" + action.action_id),
            .source_kind = "WorkAction",
            .title = fmt::format("Edited {} ({})", file, lines),
            .file_path_or_url = std::string(file),
            .snippet = action.diff_patch.value_or(""),
            .locator_label = lines,
            .artifact_id = action.artifact_id,
            .diff_text = action.diff_patch,
            .lines_added = action.lines_added,
            .lines_removed = action.lines_removed,
            .timestamp_ms = action.timestamp_ms,
        });
        if (text::trim(edit.snippet).empty())
            edit.snippet = fmt::format(
                "File: {} | Lines Added: +{} | Lines Removed: -{}", file, action.lines_added, action.lines_removed);
        if (auto const document = action.artifact_id ? search.vault.document(*action.artifact_id) : std::nullopt) {
            edit.file_path_or_url = document->file_path_or_url;
            edit.project_name = document->project_name;
        }
    }
    std::ranges::reverse(edits);
    return edits;
}

void find_edits(Search& search)
{
    Question const& question = search.question;
    if (!is_file_edit_query(question.text) && !is_handoff_query(question.text))
        return;
    std::vector<RetrievalCandidate> edits = edits_between(search,
        question.scope.start_ms.value_or(question.now_ms - LATELY_MS), question.scope.end_ms.value_or(question.now_ms));
    std::ranges::reverse(edits);
    add_best(search, std::move(edits), 0, search.top_k);
}

} // namespace vembra::rag::heads
