#include "rag/heads/ranking.h"

#include "rag/rank/judge.h"
#include "storage/search/excerpts.h"

#include <algorithm>

namespace vembra::rag::heads {

static constexpr size_t LONGEST_RECORD = 10'000;

void add_best(Search& search, std::vector<RetrievalCandidate> found, double least_share, size_t most)
{
    search.passages_searched += found.size();
    std::vector<std::string> texts;
    for (RetrievalCandidate const& candidate : found)
        texts.push_back(text_of(citation_of(candidate, 0)));
    std::vector<double> const shares = WordScorer().score(search.question, texts);
    for (size_t i = 0; i < found.size(); ++i)
        found[i].prior_score = float(shares[i]);
    std::erase_if(found, [&](RetrievalCandidate const& one) { return one.prior_score < float(least_share); });
    std::ranges::stable_sort(found, std::greater(), &RetrievalCandidate::prior_score);
    found.resize(std::min(found.size(), most));
    for (RetrievalCandidate& one : found) { // somebody may have written down a whole book as a decision
        if (one.snippet.size() > LONGEST_RECORD)
            one.snippet =
                storage::Excerpts(search.question.words, LONGEST_RECORD).next(one.snippet, 0, {}).value_or("");
    }
    search.add(std::move(found));
}

} // namespace vembra::rag::heads
