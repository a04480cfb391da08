#include "rag/rank/reranking.h"

#include "rag/rank/judge.h"
#include "vector/cross_encoder.h"

#include <algorithm>

namespace vembra::rag {

void rerank(Search& search, std::vector<TdRrfScoreDetail>& ranking)
{
    constexpr size_t MOST_READ = 20;
    size_t const count = std::min(ranking.size(), MOST_READ);
    if (count < 2 || !search.engine.reranker || !search.engine.reranker->is_available())
        return;
    std::vector<std::string> texts;
    for (size_t i = 0; i < count; ++i) {
        RetrievalCandidate const& candidate = *search.candidates.lookup(ranking[i].item_id);
        records::ChatCitation passage = citation_of(candidate, 0);
        storage::Excerpts excerpts(search.question.words);
        if (candidate.chunk_id)
            passage.snippet =
                search.vault.excerpt_of(*candidate.chunk_id, candidate.snippet, excerpts).value_or(passage.snippet);
        texts.push_back(text_of(passage));
    }
    auto const scores = read_texts(search.engine, search.question, texts);
    if (!scores)
        return;
    std::vector<size_t> order(count);
    for (size_t i = 0; i < count; ++i)
        order[i] = i;
    std::ranges::stable_sort(
        order, std::greater(), [&](size_t i) { return std::pair(ranking[i].scope_multiplier, (*scores)[i]); });
    // The scores stay where they are, so that they go on falling.
    std::vector<TdRrfScoreDetail> const before(ranking.begin(), ranking.begin() + ptrdiff_t(count));
    for (size_t i = 0; i < count; ++i) {
        ranking[i] = before[order[i]];
        ranking[i].final_score = before[i].final_score;
    }
}

} // namespace vembra::rag
