#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/retrieval.h"
#include "rag/scope_checks.h"

#include <algorithm>

namespace vembra::rag::heads {

void add_passage_candidates(Retrieval& retrieval)
{
    ScopeDirectives const& scope = retrieval.scope;
    auto const is_wanted = [&](records::DocumentSearchHit const& hit) {
        return retrieval.topic_documents.contains(hit.artifact_id)
            || retrieval.named.match(hit.file_path_or_url, hit.title)
            || std::ranges::any_of(scope.doc_scopes,
                [&](std::string const& id) { return text::equals_ignoring_ascii_case(id, hit.artifact_id); });
    };

    retrieval.passages_searched += retrieval.passages.size();
    for (records::DocumentSearchHit const& hit : retrieval.passages) {
        RetrievalCandidate candidate = candidate_of(hit);
        std::string_view const project = hit.project_name ? std::string_view(*hit.project_name) : "";
        candidate.workspace_path = retrieval.vault.workspace_of(hit.project_name, hit.file_path_or_url);
        candidate.matches_document_scope = is_wanted(hit);
        candidate.matches_project = matches_project_scope(project, scope.project_scopes)
            || names_project(retrieval.lowered_search_text, project);
        candidate.in_time_window =
            candidate.timestamp_ms >= retrieval.today_ms && candidate.timestamp_ms <= retrieval.now_ms;
        candidate.matches_active_window = matches_active_window(retrieval.foreground, ItemPlace(candidate));
        candidate.matches_workspace = matches_workspace_scope(ItemPlace(candidate), retrieval.scope.workspace_scopes);
        candidate.matches_filter_tokens = matches_branch_scope(candidate, scope.branch_scopes);
        retrieval.lexical_order.push_back(candidate.item_id);
        retrieval.candidates.insert(std::move(candidate));
    }
}

} // namespace vembra::rag::heads
