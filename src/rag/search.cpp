#include "rag/search.h"

#include "base/log.h"
#include "rag/heads/heads.h"
#include "rag/rank/fusion.h"
#include "rag/rank/judge.h"
#include "rag/rank/reranking.h"
#include "rag/rank/selection.h"
#include "rag/scope_checks.h"
#include "rag/timeline.h"

#include <algorithm>

namespace vembra::rag {

namespace {
constexpr char NO_ACTIVE_WINDOW[] =
    "Active window scope (@active) requires active foreground window telemetry, which is currently unavailable; "
    "returning 0 results (fail-closed).";

// Everything that finds something. Each looks whether the question asks for it; what the first ones find comes first
// among equals. What only comes near has no place beside a list of what was asked for.
struct Head {
    std::string_view name;
    void (*run)(Search&);
    bool runs_beside_list;
};
constexpr Head HEADS[] = {
    {"edits", heads::find_edits, true},
    {"uncommitted changes", heads::find_uncommitted_changes, true},
    {"records", heads::find_records, true},
    {"sessions", heads::find_sessions, false},
    {"focus blocks", heads::find_focus_blocks, false},
    {"named documents", heads::find_in_named_documents, true},
    {"authors", heads::find_by_author, true},
    {"passages", heads::find_passages, false},
    {"projects", heads::find_project_of_that_name, false},
    {"documents of a kind", heads::find_documents_of_kind, true},
    {"overviews", heads::find_overviews, false},
    {"meaning", heads::find_by_meaning, false},
    {"graph", heads::find_by_graph, false},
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

// A text, or a window whose title has all that was asked.
bool may_answer(Question const& question, records::ChatCitation const& passage)
{
    std::vector<bool> held(question.words.size());
    for (storage::WordPlace const& place : find_words(question.words, text_of(passage)))
        held[place.word] = true;
    return has_text(passage) || std::ranges::find(held, false) == held.end();
}

RetrievalResult find(Search& search, Stages& stages)
{
    if (search.question.lists_time) {
        RetrievalResult result = list_time(search);
        stages.finish("timeline");
        return result;
    }
    for (Head const& head : HEADS) {
        if (search.has_list && !head.runs_beside_list)
            continue;
        head.run(search);
        stages.finish(head.name);
    }
    for (RetrievalCandidate& candidate : search.candidates)
        note_matches(search.question, search.vault, candidate);
    auto ranking = fuse(search.question, search.candidates);
    stages.finish("fusion");
    rerank(search, ranking);
    stages.finish("reranking");
    RetrievalResult result = select_passages(search, ranking);
    // Who half remembers what they did on Sunday looks through it.
    if (!search.has_list && search.question.restricts_time && search.question.is_about_own_work
        && std::ranges::none_of(result.passages, [&](auto const& one) { return may_answer(search.question, one); }))
        result = list_time(search);
    result.graph_entities = std::move(search.graph_entities);
    stages.finish("selection");
    return result;
}
} // namespace

void Search::add(std::vector<RetrievalCandidate> found)
{
    passages_searched += found.size();
    uint64_t rank = 0;
    for (RetrievalCandidate& candidate : found) {
        ++rank;
        if (RetrievalCandidate* const known = candidates.lookup(candidate.item_id)) {
            known->fts_rank = std::min(known->fts_rank.value_or(rank), rank);
            continue;
        }
        candidate.fts_rank = rank;
        candidates.insert(std::move(candidate));
    }
}

RetrievalResult rag_retrieve(RagEngineContext const& engine, VaultReader& vault, Question const& question, size_t top_k)
{
    Stages stages(engine);
    Search search {engine, vault, question, top_k};
    RetrievalResult result;
    if (question.scope.active_window && !question.foreground) {
        log::warn("vembra_core::rag", "{}", NO_ACTIVE_WINDOW);
        result.stats.diagnostic_message = NO_ACTIVE_WINDOW;
    } else if (question.asks_for_something()) {
        result = find(search, stages);
    }
    result.stats.passages_searched = search.passages_searched;
    result.stats.passages_selected = result.passages.size();
    result.stats.retrieval_duration_ms = stages.elapsed_ms();
    return result;
}

} // namespace vembra::rag
