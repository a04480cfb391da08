#pragma once

#include "rag/candidate.h"

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

namespace vembra::rag {

struct RetrievalFusionConfig {
    double rrf_k = 60;
    double recency_decay_per_unit = 0.0693; // half after ten days
    double recency_unit_ms = 86'400'000;
    double fts_weight = 1;
    double vector_weight = 1.25;
    double graph_weight = 1.5;
    std::array<double, 7> flag_boosts = {2, 1.5, 1.3, 1.4, 1.5, 1.5, 0.8}; // in the order of the candidate's flags
};

// What the fusion needs to know of a question.
struct FusionQuestion {
    int64_t now_ms;
    double decay_rate;
    bool is_vague_recall; // the user half remembers something
    std::string_view lowered;
};

// How fast what is old loses to what is new. Not at all within a closed window, slowly where the user looks back.
double decay_rate(RetrievalFusionConfig const&, bool has_start, bool has_end, bool looks_back);

// One row for each candidate, the best first.
std::vector<TdRrfScoreDetail> fuse(RetrievalFusionConfig const&, FusionQuestion const&, CandidateSet const&);

} // namespace vembra::rag
