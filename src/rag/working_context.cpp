#include "rag/working_context.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/intents.h"
#include "rag/scope_checks.h"
#include "storage/activity/sessions.h"

#include <algorithm>
#include <map>

namespace vembra::rag {

namespace {
using records::ActivitySession;
using records::DocumentArtifact;

constexpr int64_t JUST_NOW_MS = 15 * MINUTE_MS;
constexpr int64_t OF_LATE_MS = 2 * HOUR_MS;
constexpr int64_t A_MONTH_MS = 30 * DAY_MS;
constexpr size_t MOST_SESSIONS = 25;
constexpr size_t MOST_OF_MONTH = 2000;

std::vector<ActivitySession> sessions_since(
    Question const& question, VaultReader& vault, int64_t start_ms, size_t most = MOST_SESSIONS)
{
    return vault.read([&](storage::Storage& storage) {
        return storage::list_sessions_overlapping(storage, vault.vault(), start_ms, question.now_ms + MINUTE_MS, most);
    });
}

// The names and the folder of the project that a session belongs to.
std::vector<std::string> project_of(ActivitySession const& session)
{
    std::vector<std::string> places;
    for (std::optional<std::string> const& place : {session.workspace_path, session.project_name}) {
        if (place && !text::trim(*place).empty())
            places.push_back(*place);
    }
    return places;
}

// What was worked on last, or else most.
std::vector<std::string> current_project(Question const& question, VaultReader& vault)
{
    for (ActivitySession const& session : sessions_since(question, vault, question.now_ms - OF_LATE_MS)) {
        if (auto places = project_of(session); !places.empty())
            return places;
    }
    std::map<std::vector<std::string>, int64_t> seconds;
    for (ActivitySession const& session :
        sessions_since(question, vault, question.now_ms - A_MONTH_MS, MOST_OF_MONTH)) {
        if (auto places = project_of(session); !places.empty())
            seconds[std::move(places)] += session.duration_seconds;
    }
    auto const most = std::ranges::max_element(seconds, {}, [](auto const& one) { return one.second; });
    return most == seconds.end() ? std::vector<std::string>() : most->first;
}

bool is_shown_in(ActivitySession const& session, DocumentArtifact const& document)
{
    if (session.file_path && path_within(document.file_path_or_url, *session.file_path))
        return true;
    ForegroundSample const window {session.app_name, session.window_title, session.browser_url};
    return matches_active_window(&window, ItemPlace(candidate_of(document)));
}

// The window in front counts before those of the last minutes, and a document that was only just added comes last.
DocumentArtifact const* focused_document(Question const& question, VaultReader& vault)
{
    std::vector<DocumentArtifact> const& documents = vault.documents();
    for (DocumentArtifact const& document : documents) {
        if (matches_active_window(question.foreground, ItemPlace(candidate_of(document))))
            return &document;
    }
    for (ActivitySession const& session : sessions_since(question, vault, question.now_ms - JUST_NOW_MS)) {
        for (DocumentArtifact const& document : documents) {
            if (is_shown_in(session, document))
                return &document;
        }
    }
    bool const is_new = !documents.empty() && question.now_ms - epoch_ms(documents[0].last_accessed_ms) < JUST_NOW_MS;
    return is_new ? &documents[0] : nullptr;
}
} // namespace

void take_working_context(Question& question, VaultReader& vault)
{
    ScopeDirectives& scope = question.scope;
    if (scope.doc_scopes.empty() && scope.file_scopes.empty() && is_current_document_query(question.text)) {
        if (DocumentArtifact const* const document = focused_document(question, vault)) {
            scope.doc_scopes = {document->artifact_id};
            question.this_document = document->artifact_id;
        }
    }
    if (scope.current_workspace && scope.workspace_scopes.empty())
        scope.workspace_scopes = current_project(question, vault);
}

} // namespace vembra::rag
