#pragma once

#include "rag/search.h"

#include <vector>

namespace vembra::rag::heads {

// Adds what holds at least a share of what the question's words weigh, the best first, and as it came among equals.
void add_best(Search&, std::vector<RetrievalCandidate>, double least_share, size_t most);

} // namespace vembra::rag::heads
