#include "rag/heads/ranking.h"

#include "base/text.h"
#include "rag/rank/judge.h"
#include "storage/search/excerpts.h"

#include <algorithm>

namespace vembra::rag::heads {

namespace {
constexpr size_t LONGEST_RECORD = 10'000;

// How much of what the question's words weigh together a text holds.
double share_of_words(Question const& question, std::string_view text)
{
    std::vector<bool> held(question.words.size());
    for (auto const& place : find_words(question.words, text))
        held[place.word] = true;
    double all = 0;
    double weight = 0;
    for (size_t i = 0; i < held.size(); ++i) {
        all += question.words[i].weight;
        // A password is no passport: what is two slips away says too little about a short record.
        weight += held[i] && question.words[i].slips < 2 ? question.words[i].weight : 0;
    }
    return all > 0 ? weight / all : 1;
}
} // namespace

void add_best(Search& search, std::vector<RetrievalCandidate> found, double least_share, size_t most)
{
    search.passages_searched += found.size();
    for (RetrievalCandidate& candidate : found)
        candidate.prior_score = float(share_of_words(search.question, text_of(citation_of(candidate, 0))));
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
