#pragma once

#include "rag/candidate.h"

#include <vector>

namespace vembra::rag {

struct Retrieval;

// The lists tell only that a head preferred one item to another. For the best of a ranking this looks at what they say:
// how well they cover the words of the question, the rare ones above all, or how far their meaning stands out.
void rank_by_relevance(Retrieval&, std::vector<TdRrfScoreDetail>& ranking);

} // namespace vembra::rag
