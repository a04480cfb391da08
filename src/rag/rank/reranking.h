#pragma once

#include "rag/search.h"

#include <vector>

namespace vembra::rag {

// Where a model can read the best of a ranking together with the question, it decides their order. What the question
// names stays before the rest.
void rerank(Search&, std::vector<TdRrfScoreDetail>& ranking);

} // namespace vembra::rag
