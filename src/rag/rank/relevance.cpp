#include "rag/rank/relevance.h"

#include "base/text.h"
#include "rag/query/phrases.h"
#include "rag/retrieval.h"

#include <algorithm>
#include <set>
#include <unordered_map>

namespace vembra::rag {

namespace {
constexpr size_t MOST_READ = 50;
constexpr double SHARE = 0.9; // of the new score that relevance decides
constexpr double BESIDE_WORDS = 0.3; // what the meaning counts
constexpr double LEAST_TOP_SCORE = 0.04;

// The constants of BM25, and how often a word counts as found that stands in the document's name.
constexpr double SATURATION = 1.2;
constexpr double LENGTH_SHARE = 0.5;
constexpr double IN_NAME = 2;
// A passage gains by others of its document that answer better, and by standing at its beginning, where most documents
// say what they are about. That counts most when the question names the whole subject: "Vembra" more than "Working on
// Vembra".
constexpr double OF_BEST_IN_DOCUMENT = 0.33;
constexpr double OF_FIRST_PASSAGE = 0.45;

using storage::documents::QuestionWord;
using Counts = std::vector<double>; // how often a text holds each word of the question

Counts count(std::string_view text, std::vector<QuestionWord> const& words)
{
    Counts counts(words.size());
    for (storage::documents::WordPlace const& place : find_words(words, text))
        ++counts[place.word];
    return counts;
}

// A file's folder often says what it belongs to.
std::string_view folder_and_name(std::string_view path)
{
    size_t const name = path.find_last_of("/\\");
    if (name == path.npos || name == 0)
        return path;
    return path.substr(path.find_last_of("/\\", name - 1) + 1);
}

struct Item {
    std::string_view document;
    Counts in_text;
    Counts in_name;
    Counts in_heading;
    double title_share; // that the question has
    double length;
    double firstness; // 1 for the first passage of a document, then less and less
};

double share_of_title(std::string const& title, std::vector<QuestionWord> const& words)
{
    size_t const all = text::alphanumeric_runs(title).size();
    std::set<size_t> places;
    for (auto const& place : find_words(words, title))
        places.insert(place.at);
    return all ? double(places.size()) / double(all) : 0;
}

Item read(Retrieval& retrieval, std::vector<QuestionWord> const& words, RetrievalCandidate const& candidate)
{
    auto const passage = candidate.chunk_id ? retrieval.vault.passage(*candidate.chunk_id) : std::nullopt;
    std::string const& text = passage ? passage->raw_text : candidate.snippet;
    std::string const name = candidate.title + " " + std::string(folder_and_name(candidate.file_path_or_url));
    return {.document = candidate.file_path_or_url,
        .in_text = count(text, words),
        .in_name = count(name, words),
        .in_heading = count(candidate.locator_label.value_or(""), words),
        .title_share = share_of_title(candidate.title, words),
        .length = double(text.size()),
        .firstness = passage ? 1.0 / (1 + passage->chunk_index) : 0};
}

// How well each item covers the words of the question; the best has 1.
std::vector<double> word_relevance(std::vector<QuestionWord> const& words, std::vector<Item> const& items)
{
    double total_length = 1;
    for (Item const& item : items)
        total_length += item.length;
    std::vector<double> relevance;
    std::unordered_map<std::string_view, double> best_in_document;
    for (Item const& item : items) {
        double const length = 1 - LENGTH_SHARE + LENGTH_SHARE * item.length * double(items.size()) / total_length;
        double covered = 0;
        for (size_t i = 0; i < words.size(); ++i) {
            double const found =
                item.in_text[i] / length + (item.in_heading[i] > 0 ? 1 : 0) + (item.in_name[i] > 0 ? IN_NAME : 0);
            covered += words[i].weight * found / (found + SATURATION);
        }
        relevance.push_back(covered);
        double& best = best_in_document[item.document];
        best = std::max(best, covered);
    }
    double const most = std::max(std::ranges::max(relevance), 1e-6);
    for (size_t i = 0; i < items.size(); ++i)
        relevance[i] = (relevance[i] + OF_BEST_IN_DOCUMENT * best_in_document[items[i].document]) / most
            + OF_FIRST_PASSAGE * items[i].firstness * (1 + items[i].title_share) / 2;
    double const best = std::ranges::max(relevance);
    for (double& value : relevance)
        value = best > 0 ? value / best : 0;
    return relevance;
}

// How far the meaning of each item stands out. Where all are about equally near, none of them says much.
std::vector<double> meaning_relevance(std::vector<RetrievalCandidate const*> const& candidates)
{
    float farthest = 1;
    for (RetrievalCandidate const* candidate : candidates)
        farthest = candidate->vector_rank ? std::min(farthest, candidate->confidence) : farthest;
    std::vector<double> relevance;
    for (RetrievalCandidate const* candidate : candidates)
        relevance.push_back(
            candidate->vector_rank && farthest < 1 ? (candidate->confidence - farthest) / (1 - farthest) : 0);
    return relevance;
}

// The name of a document says where to look, not what for, unless the question has no other words.
std::vector<QuestionWord> subject_words(Retrieval const& retrieval)
{
    Counts const in_names = count(text::join(retrieval.named_documents(), " "), retrieval.words);
    std::vector<QuestionWord> words;
    for (size_t i = 0; i < in_names.size(); ++i) {
        if (in_names[i] == 0)
            words.push_back(retrieval.words[i]);
    }
    return words.empty() ? retrieval.words : words;
}

// Documents whose names only have words in common with the question aren't meant.
bool is_named(Retrieval const& retrieval, RetrievalCandidate const& candidate)
{
    return (candidate.matches_document_scope && !retrieval.topic_documents.contains(candidate.artifact_id.value_or("")))
        || (candidate.matches_project && !retrieval.scope.project_scopes.empty());
}

// "What did I do yesterday?" has a time and no subject: nothing of another time answers it, whatever words it shares.
void keep_to_time(Retrieval const& retrieval, std::vector<TdRrfScoreDetail>& ranking)
{
    constexpr std::string_view TIMES[] = {"today", "yesterday", "this week", "this morning", "this afternoon"};
    if (!contains_any_phrase_bounded(retrieval.question, TIMES))
        return;
    int64_t const end = text::contains(retrieval.lowered_question, "yesterday") ? retrieval.today_ms : retrieval.now_ms;
    std::erase_if(ranking, [&](TdRrfScoreDetail const& row) {
        int64_t const time = retrieval.candidates.lookup(row.item_id)->timestamp_ms;
        return time < retrieval.recent_work_ms || time > end;
    });
}
} // namespace

void rank_by_relevance(Retrieval& retrieval, std::vector<TdRrfScoreDetail>& ranking)
{
    if (retrieval.words.empty())
        keep_to_time(retrieval, ranking);
    if (retrieval.words.empty() || ranking.size() < 2)
        return;
    std::vector<QuestionWord> const words = subject_words(retrieval);
    std::vector<RetrievalCandidate const*> candidates;
    std::vector<Item> items;
    for (size_t i = 0; i < std::min(ranking.size(), MOST_READ); ++i) {
        candidates.push_back(retrieval.candidates.lookup(ranking[i].item_id));
        items.push_back(read(retrieval, words, *candidates.back()));
    }
    std::vector<double> const by_words = word_relevance(words, items);
    std::vector<double> const by_meaning = meaning_relevance(candidates);
    double const top = std::max(ranking[0].final_score, LEAST_TOP_SCORE);
    for (size_t i = 0; i < ranking.size(); ++i) {
        double& score = ranking[i].final_score;
        score *= 1 - SHARE;
        if (i < candidates.size())
            score += top
                * (SHARE * (by_words[i] + BESIDE_WORDS * by_meaning[i]) / (1 + BESIDE_WORDS)
                    + (is_named(retrieval, *candidates[i]) ? 1 : 0));
    }
    std::ranges::stable_sort(ranking, [](auto const& a, auto const& b) { return a.final_score > b.final_score; });
}

} // namespace vembra::rag
