#pragma once

#include "rag/search.h"

#include <vector>

namespace vembra::rag::heads {

constexpr double ANY_WORD = 1e-6; // a share that every word has

// The records that hold at least a share of what the question's words weigh, the best first, and as they came among
// equals. Each has the score of a passage of usual length that holds the same words once.
std::vector<RetrievalCandidate> best_of(
    Question const&, std::vector<RetrievalCandidate>, double least_share, size_t most);

} // namespace vembra::rag::heads
