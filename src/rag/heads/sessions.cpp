#include "storage/activity/sessions.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/rank/source_rules.h"
#include "rag/retrieval.h"
#include "rag/scope_checks.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rag::heads {

using records::ActivitySession;

static std::vector<ActivitySession> sessions_between(Retrieval& retrieval, int64_t start_ms, int64_t end_ms)
{
    return retrieval.vault.read([&](storage::Storage& storage) {
        return storage::sessions::list_sessions_overlapping(
            storage, retrieval.vault.vault(), start_ms, end_ms, 3 * retrieval.top_k);
    });
}

void search_sessions(Retrieval& retrieval)
{
    ScopeDirectives const& scope = retrieval.scope;
    retrieval.sessions = retrieval.vault.read([&](storage::Storage& storage) {
        return storage::sessions::search_sessions_fts(
            storage, retrieval.vault.vault(), retrieval.search_text, 3 * retrieval.top_k, true);
    });
    if (retrieval.sessions.empty() && scope.activity_only)
        retrieval.sessions = sessions_between(retrieval, scope.start_ms.value_or(retrieval.recent_work_ms - 7 * DAY_MS),
            scope.end_ms.value_or(retrieval.now_ms));
    retrieval.passages_searched += retrieval.sessions.size();
}

static RetrievalCandidate candidate_of(ActivitySession const& session, Retrieval const& retrieval)
{
    auto const first_of = [](std::optional<std::string> const& a, std::optional<std::string> const& b) {
        return a ? *a : b.value_or("");
    };
    std::string const place = first_of(session.file_path, session.browser_url);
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
    candidate.in_time_window =
        candidate.timestamp_ms >= retrieval.recent_work_ms && candidate.timestamp_ms <= retrieval.now_ms;
    candidate.matches_active_window = retrieval.foreground
        && (retrieval.foreground->app_name.empty()
            || same_application(retrieval.foreground->app_name, session.app_name))
        && matches_active_window(retrieval.foreground, ItemPlace(candidate));
    candidate.matches_workspace = matches_workspace_scope(ItemPlace(candidate), retrieval.scope.workspace_scopes);
    candidate.matches_filter_tokens = matches_branch_scope(candidate, retrieval.scope.branch_scopes);
    return candidate;
}

void add_session_candidates(Retrieval& retrieval)
{
    ScopeDirectives const& scope = retrieval.scope;
    auto const add = [&](ActivitySession const& session, auto const& finish) {
        RetrievalCandidate candidate = candidate_of(session, retrieval);
        if (is_sign_in_page(session.browser_url.value_or("")) || retrieval.candidates.contains(candidate.item_id))
            return;
        retrieval.lexical_order.push_back(candidate.item_id);
        finish(candidate);
        retrieval.candidates.insert(std::move(candidate));
    };
    for (size_t i = 0; i < retrieval.sessions.size(); ++i)
        add(retrieval.sessions[i], [&](RetrievalCandidate& candidate) {
            candidate.prior_score = std::clamp(1 / (0.15F * float(i) + 1), 0.1F, 1.0F);
            candidate.matches_document_scope = retrieval.named.match(candidate.file_path_or_url, candidate.title);
            candidate.matches_project =
                matches_project_scope(candidate.project_name.value_or(""), scope.project_scopes);
        });
    if (!scope.start_ms)
        return;
    // What the user did at the time that the question speaks of, whatever its words.
    std::vector<ActivitySession> const then =
        sessions_between(retrieval, *scope.start_ms, scope.end_ms.value_or(retrieval.now_ms));
    for (size_t i = 0; i < then.size(); ++i)
        add(then[i], [&](RetrievalCandidate& candidate) {
            candidate.prior_score = 0.9F / (0.1F * float(i) + 1);
            ++retrieval.passages_searched;
        });
}

} // namespace vembra::rag::heads
