#pragma once

#include "rag/candidate.h"
#include "rag/question.h"

#include <vector>

namespace vembra::rag {

// One simple question on its way to its passages.
struct Search {
    RagEngineContext const& engine;
    VaultReader& vault;
    Question const& question;
    size_t top_k; // from 1 to 20
    CandidateSet candidates = {};
    std::vector<records::KgEntity> graph_entities = {}; // that the question is about
    bool has_list = false; // of what the question asks for: "which files did I edit?"
    uint64_t passages_searched = 0;

    // What a head has found by words, its best first. It is ranked beside what the others found, and never reorders it.
    void add(std::vector<RetrievalCandidate> found);
};

// Answers one simple question, without judging it.
RetrievalResult rag_retrieve(RagEngineContext const&, VaultReader&, Question const&, size_t top_k);

} // namespace vembra::rag
