#pragma once

#include "rag/candidate.h"
#include "rag/engine.h"
#include "rag/query/document_names.h"
#include "rag/query/recall_cue.h"
#include "rag/query/scope_parser.h"
#include "rag/query/task_classifier.h"
#include "rag/vault_reader.h"
#include "records/activity.h"

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace vembra::rag {

// One simple question on its way to its passages: what it asks for, which doesn't change any more once the heads run,
// and what they have found so far.
struct Retrieval {
    Retrieval(RagEngineContext const&, VaultReader&, std::string_view question, ForegroundSample const*, size_t top_k);

    RagEngineContext const& engine;
    VaultReader& vault;
    std::string const question;
    std::string const lowered_question;
    ForegroundSample const* const foreground;
    int64_t const now_ms;
    size_t const top_k; // from 1 to 20

    ScopeDirectives scope;
    std::string search_text; // what the heads look for
    std::string lowered_search_text;
    VaultReader::Words words; // of it, with what they weigh
    std::vector<std::string> file_names; // that it mentions
    DocumentNames files; // that it is restricted to
    DocumentNames named; // all that it names
    RecallCue recall;
    TaskArchetype archetype;
    bool is_file_edit;
    bool is_decision_listing;
    bool is_architecture;
    bool is_handoff;
    bool is_cross_source; // or a hand-off
    int64_t today_ms; // midnight
    int64_t recent_work_ms; // since when work counts as recent

    // Passages found so far; they become candidates once no head adds to them any more.
    std::vector<records::DocumentSearchHit> passages;
    std::vector<records::ActivitySession> sessions;
    CandidateSet candidates;
    std::vector<std::string> lexical_order; // item identifiers, the best first; some more than once
    uint64_t passages_searched = 0;
    std::unordered_set<std::string> topic_documents; // that are about what the question is about, by their names

    bool names_documents() const { return !scope.doc_scopes.empty() || !scope.file_scopes.empty(); }
    std::vector<std::string> named_documents() const; // by directive or in its text, each once
    bool asks_for_something() const; // that the memory may hold
};

} // namespace vembra::rag
