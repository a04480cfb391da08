#include "rag/rank/relevance.h"

#include "base/text.h"
#include "rag/retrieval.h"

#include <algorithm>

namespace vembra::rag {

namespace {
constexpr size_t MOST_READ = 50;
constexpr double SHARE = 0.65; // of the new score that relevance decides
constexpr double LEAST_TOP_SCORE = 0.04;
constexpr double LEAST_OF_NAMED = 0.85; // that a document keeps which the question names

// The constants of BM25, and how much more a word says that stands in the document's title.
constexpr double SATURATION = 1.2;
constexpr double LENGTH_SHARE = 0.5;
constexpr double TITLE_WEIGHT = 3;

using storage::documents::QuestionWord;

struct Counted {
    std::vector<double> found; // how often each word of the question stands in it
    double length = 0;

    void add(std::string_view text, std::vector<QuestionWord> const& words, double weight = 1)
    {
        std::string const lowered = text::folded(text);
        for (std::string_view token : text::alphanumeric_runs(lowered)) {
            for (size_t i = 0; i < words.size(); ++i)
                found[i] += words[i].is_form(token) ? weight : 0;
        }
    }
};

Counted read(Retrieval& retrieval, RetrievalCandidate const& candidate)
{
    auto const passage = candidate.chunk_id ? retrieval.vault.passage(*candidate.chunk_id) : std::nullopt;
    std::string const& text = passage ? passage->raw_text : candidate.snippet;
    Counted counted {std::vector<double>(retrieval.words.size()), double(text.size())};
    counted.add(text, retrieval.words);
    counted.add(candidate.title, retrieval.words, TITLE_WEIGHT);
    counted.add(candidate.locator_label.value_or(""), retrieval.words);
    return counted;
}

std::vector<double> word_relevance(std::vector<QuestionWord> const& words, std::vector<Counted> const& items)
{
    double total_length = 1;
    for (Counted const& item : items)
        total_length += item.length;
    std::vector<double> relevance;
    for (Counted const& item : items) {
        double const length = LENGTH_SHARE * item.length * double(items.size()) / total_length;
        double sum = 0;
        for (size_t i = 0; i < words.size(); ++i)
            sum += words[i].weight * item.found[i] / (item.found[i] + SATURATION * (1 - LENGTH_SHARE + length));
        relevance.push_back(sum);
    }
    double const best = relevance.empty() ? 0 : std::ranges::max(relevance);
    for (double& value : relevance)
        value = best > 0 ? value / best : 0;
    return relevance;
}
} // namespace

void rank_by_relevance(Retrieval& retrieval, std::vector<TdRrfScoreDetail>& ranking)
{
    if (retrieval.words.empty() || ranking.size() < 2)
        return;
    std::vector<RetrievalCandidate const*> candidates;
    std::vector<Counted> read_items;
    for (size_t i = 0; i < std::min(ranking.size(), MOST_READ); ++i) {
        candidates.push_back(retrieval.candidates.lookup(ranking[i].item_id));
        read_items.push_back(read(retrieval, *candidates.back()));
    }
    // Where all meanings are about equally near, none of them says much.
    float farthest = 1;
    for (RetrievalCandidate const& candidate : retrieval.candidates)
        farthest = candidate.vector_rank ? std::min(farthest, candidate.confidence) : farthest;
    auto const standing_out = [&](RetrievalCandidate const& candidate) {
        return candidate.vector_rank && farthest < 1 ? (candidate.confidence - farthest) / (1 - farthest) : 0;
    };
    std::vector<double> const by_words = word_relevance(retrieval.words, read_items);
    double const top = std::max(ranking[0].final_score, LEAST_TOP_SCORE);
    for (size_t i = 0; i < candidates.size(); ++i) {
        double& score = ranking[i].final_score;
        double const relevance = std::max(by_words[i], double(standing_out(*candidates[i])));
        double const least = candidates[i]->matches_document_scope ? LEAST_OF_NAMED * score : 0;
        score = std::max((1 - SHARE) * score + SHARE * relevance * top, least);
    }
    std::ranges::stable_sort(ranking, [](auto const& a, auto const& b) { return a.final_score > b.final_score; });
}

} // namespace vembra::rag
