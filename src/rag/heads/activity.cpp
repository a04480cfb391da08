#include "rag/heads/activity.h"

#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/ranking.h"
#include "rag/query/intents.h"
#include "rag/query/phrases.h"
#include "rag/scope_checks.h"
#include "resolver/git_changes.h"
#include "rules/personal_data.h"
#include "storage/activity/focus_blocks.h"
#include "storage/activity/sessions.h"
#include "storage/search/readable_rows.h"
#include "storage/vaults/vault_profiles.h"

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

std::vector<RetrievalCandidate> sessions_about(Search& search)
{
    std::vector<std::string_view> words;
    for (storage::QuestionWord const& word : search.question.words)
        words.push_back(word.written);
    std::string const asked = words.empty() ? search.question.search_text : text::join(words, " ");
    std::vector<RetrievalCandidate> found;
    std::set<std::string> titles; // of a window that was often open, the last time
    for (ActivitySession const& session : search.vault.read([&](storage::Storage& storage) {
             return storage::search_sessions_fts(storage, search.vault.vault(), asked, 3 * search.top_k, true);
         })) {
        if (search.question.restricts_time || titles.insert(session.window_title).second)
            found.push_back(candidate_of(session));
    }
    return found;
}

void find_sessions(Search& search)
{
    Question const& question = search.question;
    ScopeDirectives const& scope = question.scope;
    if (question.is_about_own_work || question.restricts_time || scope.activity_only || scope.web_only
        || !scope.branch_scopes.empty())
        search.add(sessions_about(search));
}

std::vector<RetrievalCandidate> edits_between(Search& search, int64_t start_ms, int64_t end_ms)
{
    auto const actions = search.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::load_readable<WorkAction>(db, cipher,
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
        // The branch that was checked out then, and not the one of today.
        for (ActivitySession const &session :
            search.vault.read_rows([&](storage::Connection&db, storage::ColumnCipher const&cipher) {
                return storage::load<ActivitySession>(db, &cipher, "WHERE id = ?1", action.session_id);
            })) {
            edit.git_branch = session.git_branch;
            edit.workspace_path = session.workspace_path;
            edit.project_name = edit.project_name ? edit.project_name : session.project_name;
        }
    }
    std::ranges::reverse(edits);
    return edits;
}

void find_edits(Search& search)
{
    constexpr double LEAST_SHARE = 0.3;
    Question const& question = search.question;
    if (!is_file_edit_query(question.text) && !is_handoff_query(question.text))
        return;
    std::vector<RetrievalCandidate> edits = edits_between(search,
        question.scope.start_ms.value_or(question.now_ms - LATELY_MS), question.scope.end_ms.value_or(question.now_ms));
    std::ranges::reverse(edits);
    search.has_list = question.lists && !edits.empty();
    std::vector<RetrievalCandidate> about = best_of(question, edits, LEAST_SHARE, search.top_k);
    if (about.empty()) // the question may call the files by other words
        about = best_of(question, std::move(edits), 0, search.top_k);
    search.add(std::move(about));
}

void find_focus_blocks(Search& search)
{
    constexpr size_t MOST = 8;
    constexpr size_t MOST_FILES = 5;
    Question const& question = search.question;
    if (!question.is_about_own_work && !question.restricts_time)
        return;
    std::vector<RetrievalCandidate> found;
    for (records::FocusBlock const &block :
        search.vault.read_rows([&](storage::Connection&db, storage::ColumnCipher const&cipher) {
            return storage::load_focus_blocks(
                db, cipher, question.search_text, question.scope.start_ms, question.scope.end_ms, MOST);
        })) {
        std::string const label(text::trim(block.project_name.value_or("")));
        std::vector<std::string> files = block.touched_files;
        files.resize(std::min(files.size(), MOST_FILES));
        RetrievalCandidate& candidate = found.emplace_back(RetrievalCandidate {
            .item_id = text::ascii_lower("focusblock:" + block.id),
            .source_kind = "FocusBlock",
            .title = fmt::format("Focus Episode: {} ({}m)", label.empty() ? block.dominant_app : label,
                (std::max<int64_t>(block.duration_seconds, 60) + 30) / 60),
            .file_path_or_url = !files.empty() ? files[0] : block.workspace_path.value_or(""),
            .snippet = block.summary_text + (files.empty() ? "" : " | Touched files: " + text::join(files, ", ")),
            .locator_label =
                block.git_branch ? "branch: " + *block.git_branch : fmt::format("{} sessions", block.session_count),
            .project_name = block.project_name,
            .workspace_path = block.workspace_path,
            .git_branch = block.git_branch,
            .timestamp_ms = epoch_ms(block.start_time),
        });
        if (candidate.file_path_or_url.empty())
            candidate.file_path_or_url =
                fmt::format("vembra://vault/{}/focus-blocks/{}", search.vault.vault().text(), block.id);
    }
    search.add(best_of(question, std::move(found), 0.3, MOST));
}

void find_uncommitted_changes(Search& search)
{
    constexpr size_t MOST_PROJECTS = 10;
    constexpr size_t MOST_FILES = 6;
    constexpr std::string_view CUES[] = {"uncommitted", "working tree", "git diff", "git diffs", "open diffs"};
    Question const& question = search.question;
    if (!search.vault.vault().is_personal() || question.scope.active_window
        || (!contains_any_phrase_bounded(question.text, CUES) && !is_handoff_query(question.text)))
        return;
    resolver::git::ResolverCaches caches;
    caches.filter = search.engine.filter;
    bool const is_strict = keeps_personal_data_strictly(
        storage::vault_profile_in_force(search.engine.storage, search.vault.vault()).compliance_mode);
    std::vector<RetrievalCandidate> found;
    size_t examined = 0;
    for (storage::ProjectPlace const& project : search.vault.projects()) {
        bool const is_meant =
            question.scope.project_scopes.empty() || matches_project_scope(project.name, question.scope.project_scopes);
        if (!is_meant || project.root_path.empty() || examined == MOST_PROJECTS || found.size() >= MOST_FILES)
            continue;
        ++examined;
        std::string const branch = resolver::git::read_git_head_branch(project.root_path).value_or("HEAD");
        for (resolver::git::GitFileDiffStat const& change :
            resolver::git::cached_repo_context(caches, project.root_path)
                .value_or(std::vector<resolver::git::GitFileDiffStat>())) {
            if (found.size() == MOST_FILES)
                break;
            // Stored texts have lost their secrets, and what is shown of a file must have lost them too.
            std::string const diff = rules::redact_secrets_and_phi(change.diff_snippet.value_or(""), is_strict);
            std::string const head = fmt::format("Project: {} | Git Branch: {} | File: {} (+{}/-{} lines)",
                project.name, branch, change.file_path, change.lines_added, change.lines_removed);
            found.push_back(
                {.item_id = text::ascii_lower(fmt::format("livegitdiff:{}:{}", project.name, change.file_path)),
                    .source_kind = "WorkAction",
                    .title = fmt::format(
                        "Uncommitted Git Diff: {} ({}) [branch: {}]", change.file_path, project.name, branch),
                    .file_path_or_url = project.root_path + "/" + change.file_path,
                    .snippet = diff.empty() ? head : head + "\n" + diff,
                    .locator_label =
                        fmt::format("branch {} • +{}/-{} lines", branch, change.lines_added, change.lines_removed),
                    .project_name = project.name,
                    .workspace_path = project.root_path,
                    .git_branch = branch,
                    .diff_text = diff.empty() ? std::nullopt : std::optional(diff),
                    .lines_added = change.lines_added,
                    .lines_removed = change.lines_removed,
                    .timestamp_ms = question.now_ms});
        }
    }
    search.add(std::move(found));
}

} // namespace vembra::rag::heads
