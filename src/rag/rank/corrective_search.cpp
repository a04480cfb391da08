#include "rag/rank/corrective_search.h"

#include "rag/retrieval.h"

#include <algorithm>

namespace vembra::rag {

using records::ChatCitation;

static bool may_search_again(Retrieval const& retrieval, size_t found)
{
    // An extra search wouldn't know the restrictions that the user gave.
    return !retrieval.scope.is_given() && !retrieval.is_file_edit && !retrieval.is_decision_listing
        && found < retrieval.top_k;
}

static size_t add_passages(Retrieval& retrieval, std::vector<ChatCitation>& passages)
{
    constexpr size_t MOST_ADDED = 2;
    constexpr size_t SEARCHED = 6;
    size_t added = 0;
    for (records::DocumentSearchHit const& hit : retrieval.vault.search_passages(retrieval.search_text, SEARCHED)) {
        if (added == MOST_ADDED || passages.size() >= retrieval.top_k)
            break;
        if (std::ranges::any_of(passages, [&](ChatCitation const& passage) {
                return passage.chunk_id == hit.chunk_id || passage.file_path_or_url == hit.file_path_or_url;
            }))
            continue;
        RetrievalCandidate const candidate = candidate_of(hit);
        passages.push_back(citation_of(candidate, candidate.prior_score));
        passages.back().citation_index = passages.size();
        ++added;
    }
    return added;
}

CragEvaluation correct_weak_result(
    Retrieval& retrieval, std::vector<ChatCitation>& passages, std::vector<TdRrfScoreDetail> const& details)
{
    auto const grade = [&] {
        return evaluate_crag(retrieval.question, passages, details, retrieval.now_ms, retrieval.engine.zone);
    };
    CragEvaluation const first = grade();
    if (first.verdict != CragVerdict::Ambiguous || !may_search_again(retrieval, passages.size())
        || add_passages(retrieval, passages) == 0)
        return first;
    return grade();
}

} // namespace vembra::rag
