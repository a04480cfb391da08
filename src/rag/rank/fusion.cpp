#include "rag/rank/fusion.h"

#include "base/text.h"
#include "base/time.h"
#include "rag/query/phrases.h"
#include "records/record.h"

#include <algorithm>
#include <cmath>

namespace vembra::rag {

namespace {
constexpr double RANK_CONSTANT = 60;
// What only its meaning or its neighbours in the graph speak for takes every fourth place.
constexpr double PLACES_BY_WORDS = 1;
constexpr double PLACES_BY_MEANING = 4;
constexpr double PLACES_BY_GRAPH = 4;
constexpr double IN_FRONT =
    1.005; // what the user has before them goes before its equals: a rank is worth three times as much
constexpr double DAILY_DECAY = 0.0693; // half after ten days
constexpr std::string_view NEWEST[] = {"latest", "newest", "most recent", "recently", "recent"};

struct Match {
    bool RetrievalCandidate::*flag;
    double factor;
};
constexpr Match MATCHES[] = {{&RetrievalCandidate::matches_active_window, 3},
    {&RetrievalCandidate::matches_document_scope, 2.5}, {&RetrievalCandidate::matches_project, 2.4},
    {&RetrievalCandidate::matches_workspace, 2.5}, {&RetrievalCandidate::matches_filter_tokens, 2.5}};

double reciprocal(double places, std::optional<uint64_t> rank)
{
    return rank ? 1 / (RANK_CONSTANT + places * double(*rank)) : 0;
}

// What is old loses to what is new only where the question asks for that.
double recency(Question const& question, RetrievalCandidate const& candidate)
{
    int64_t const age = candidate.timestamp_ms > 0 ? question.now_ms - candidate.timestamp_ms : 0;
    return contains_any_phrase_bounded(question.text, NEWEST) && age > 0
        ? std::exp(-DAILY_DECAY * double(age) / double(DAY_MS))
        : 1;
}
} // namespace

records::RecordTable const& TdRrfScoreDetail::record()
{
    using records::field;
    using D = TdRrfScoreDetail;
    static records::RecordTable const table("TdRrfScoreDetail", "",
        {
            field(&D::item_id, "item_id"),
            field(&D::title, "title"),
            field(&D::fts_rank, "fts_rank"),
            field(&D::vector_rank, "vector_rank"),
            field(&D::graph_rank, "graph_rank"),
            field(&D::fts_reciprocal, "fts_reciprocal"),
            field(&D::vector_reciprocal, "vector_reciprocal"),
            field(&D::graph_reciprocal, "graph_reciprocal"),
            field(&D::rrf_base_score, "rrf_base_score"),
            field(&D::recency_decay, "recency_decay"),
            field(&D::scope_multiplier, "scope_multiplier"),
            field(&D::final_score, "final_score"),
            field(&D::is_working_memory_anchor, "is_working_memory_anchor"),
        });
    return table;
}

std::vector<TdRrfScoreDetail> fuse(Question const& question, CandidateSet const& candidates)
{
    std::vector<TdRrfScoreDetail> rows;
    rows.reserve(candidates.size());
    for (RetrievalCandidate const& candidate : candidates) {
        TdRrfScoreDetail& row = rows.emplace_back(TdRrfScoreDetail {.item_id = candidate.item_id,
            .title = candidate.title,
            .fts_rank = candidate.fts_rank,
            .vector_rank = candidate.vector_rank,
            .graph_rank = candidate.graph_rank,
            .fts_reciprocal = reciprocal(PLACES_BY_WORDS, candidate.fts_rank),
            .vector_reciprocal = reciprocal(PLACES_BY_MEANING, candidate.vector_rank),
            .graph_reciprocal = reciprocal(PLACES_BY_GRAPH, candidate.graph_rank),
            .recency_decay = recency(question, candidate),
            .is_working_memory_anchor = candidate.is_working_memory_anchor});
        row.rrf_base_score = std::max({row.fts_reciprocal, row.vector_reciprocal, row.graph_reciprocal});
        for (Match const& match : MATCHES)
            row.scope_multiplier *= candidate.*match.flag ? match.factor : 1;
        row.final_score = row.recency_decay * row.rrf_base_score * row.scope_multiplier
            * (row.is_working_memory_anchor ? IN_FRONT : 1);
    }
    std::ranges::stable_sort(rows, std::greater(), &TdRrfScoreDetail::final_score);
    return rows;
}

} // namespace vembra::rag
