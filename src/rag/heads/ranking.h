#pragma once

#include "rag/search.h"

#include <vector>

namespace vembra::rag::heads {

// Adds what holds at least a share of what the question's words weigh, the best first, and as it came among equals.
void add_best(Search&, std::vector<RetrievalCandidate>, double least_share, size_t most);

// Whether any part of a text may hold such a share, told without taking it apart.
bool may_hold_share(Question const&, std::string_view text, double least_share);

} // namespace vembra::rag::heads
