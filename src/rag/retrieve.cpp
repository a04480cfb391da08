#include "rag/retrieve.h"

#include "base/log.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/query/time_window.h"
#include "rag/rank/corrective_search.h"
#include "rag/rank/relevance.h"
#include "rag/rank/selection.h"
#include "rag/rank/version_labels.h"
#include "rag/retrieval.h"

namespace vembra::rag {

namespace {
constexpr char NO_ACTIVE_WINDOW[] =
    "Active window scope (@active) requires active foreground window telemetry, which is currently unavailable; "
    "returning 0 results (fail-closed).";

// Everything that finds something, in this order: later heads look at what earlier ones found.
struct Head {
    std::string_view name;
    void (*run)(Retrieval&);
};
constexpr Head HEADS[] = {
    {"passages", heads::search_passages},
    {"named documents", heads::inject_named_documents},
    {"topic documents", heads::inject_topic_documents},
    {"documents of a kind", heads::inject_kind_documents},
    {"coverage", heads::inject_coverage_documents},
    {"similar words", heads::inject_sparse_result_documents},
    {"recalled passages", heads::search_recalled_passages},
    {"scoped documents", heads::scan_scoped_documents},
    {"overviews", heads::scan_overviews},
    {"sessions", heads::search_sessions},
    {"recent documents", heads::scan_recent_documents},
    {"passage candidates", heads::add_passage_candidates},
    {"session candidates", heads::add_session_candidates},
    {"lexical ranks", heads::assign_lexical_ranks},
    {"vectors", heads::search_vectors},
    {"scope", heads::remove_out_of_scope},
};

// Tells how long each stage takes.
class Stages {
public:
    explicit Stages(RagEngineContext const& engine)
        : m_engine(engine)
        , m_start(engine.clock.monotonic_ns())
        , m_last(m_start)
    {
    }
    void finish(std::string_view name)
    {
        int64_t const now = m_engine.clock.monotonic_ns();
        if (m_engine.on_stage)
            m_engine.on_stage(name, now - m_last);
        m_last = now;
    }
    uint64_t elapsed_ms() const { return uint64_t((m_engine.clock.monotonic_ns() - m_start) / 1'000'000); }

private:
    RagEngineContext const& m_engine;
    int64_t m_start;
    int64_t m_last;
};

// Whether the user looks back further than to what is new.
bool looks_back(Retrieval const& retrieval)
{
    constexpr std::string_view CUES[] = {
        "weeks ago", "days ago", "months ago", "last month", "last week", "there was a", "i remember"};
    return retrieval.recall.has_recall_phrase || text::contains_any(retrieval.lowered_question, CUES)
        || (retrieval.archetype == TaskArchetype::SummaryGlobal && !retrieval.scope.end_ms)
        || parse_temporal_window(retrieval.question, retrieval.now_ms, retrieval.engine.zone).long_horizon;
}

std::vector<TdRrfScoreDetail> rank(Retrieval const& retrieval)
{
    RetrievalFusionConfig const& config = retrieval.engine.fusion;
    ScopeDirectives const& scope = retrieval.scope;
    return fuse(config,
        {.now_ms = retrieval.now_ms,
            .decay_rate =
                decay_rate(config, scope.start_ms.has_value(), scope.end_ms.has_value(), looks_back(retrieval)),
            .is_vague_recall = retrieval.recall.has_recall_phrase,
            .lowered = retrieval.lowered_question},
        retrieval.candidates);
}

RetrievalResult search(Retrieval& retrieval, Stages& stages)
{
    for (Head const& head : HEADS) {
        head.run(retrieval);
        stages.finish(head.name);
    }
    auto ranking = rank(retrieval);
    stages.finish("fusion");
    rank_by_relevance(retrieval, ranking);
    stages.finish("relevance");
    auto [passages, details] = select_passages(retrieval, ranking);
    stages.finish("selection");
    CragEvaluation const grade = correct_weak_result(retrieval, passages, details);
    label_result_versions(passages);
    stages.finish("grading");
    RetrievalResult result;
    result.stats.passages_searched = retrieval.passages_searched;
    result.stats.passages_selected = passages.size();
    result.stats.confidence_percent = confidence_percent(grade.score);
    result.stats.crag_verdict = std::string(name_of(grade.verdict));
    result.passages = std::move(passages);
    result.score_details = std::move(details);
    return result;
}
} // namespace

RetrievalResult rag_retrieve(RagEngineContext const& engine, VaultReader& vault, std::string_view question,
    ForegroundSample const* foreground, size_t top_k)
{
    Stages stages(engine);
    Retrieval retrieval(engine, vault, question, foreground, top_k);
    stages.finish("question");

    RetrievalResult result;
    if (retrieval.scope.active_window && !foreground) {
        log::warn("vembra_core::rag", "{}", NO_ACTIVE_WINDOW);
        result.stats.diagnostic_message = NO_ACTIVE_WINDOW;
    } else if (retrieval.asks_for_something()) {
        result = search(retrieval, stages);
    }
    result.stats.retrieval_duration_ms = stages.elapsed_ms();
    return result;
}

} // namespace vembra::rag
