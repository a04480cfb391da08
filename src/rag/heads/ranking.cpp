#include "rag/heads/ranking.h"

#include "rag/rank/judge.h"
#include "storage/search/excerpts.h"

#include <algorithm>

namespace vembra::rag::heads {

namespace {
constexpr size_t LONGEST_RECORD = 10'000;

double weight_of(storage::QuestionWord const& word)
{
    return word.slips < 2 ? word.weight : 0; // a password is no passport: that says too little about a short record
}

// What the question's words weigh that stand in a record, or in the best part of one that is longer than a passage.
double weight_held(storage::QuestionWords const& words, RetrievalCandidate const& record)
{
    records::ChatCitation citation = citation_of(record, 0);
    // A window has no text but its title, between the names of fields.
    citation.snippet = record.source_kind == "Session"
        ? ""
        : storage::Excerpts(words).next(record.snippet, 0, {}).value_or(record.snippet);
    std::vector<bool> held(words.size());
    for (auto const& place : find_words(words, text_of(citation)))
        held[place.word] = true;
    double weight = 0;
    for (size_t i = 0; i < held.size(); ++i)
        weight += held[i] ? weight_of(words[i]) : 0;
    return weight;
}
} // namespace

std::vector<RetrievalCandidate> best_of(
    Question const& question, std::vector<RetrievalCandidate> found, double least_share, size_t most)
{
    double all = 0;
    for (storage::QuestionWord const& word : question.words)
        all += word.weight;
    std::erase_if(found, [&](RetrievalCandidate& one) {
        double const weight = weight_held(question.words, one);
        one.prior_score = float(weight / (1 + weight));
        return all > 0 && weight < least_share * all;
    });
    std::ranges::stable_sort(found, std::greater(), &RetrievalCandidate::prior_score);
    found.resize(std::min(found.size(), most));
    for (RetrievalCandidate& one : found) { // somebody may have written down a whole book as a decision
        if (one.snippet.size() > LONGEST_RECORD)
            one.snippet = storage::Excerpts(question.words, LONGEST_RECORD).next(one.snippet, 0, {}).value_or("");
    }
    return found;
}

} // namespace vembra::rag::heads
