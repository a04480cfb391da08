#pragma once

#include "rag/rank/grading.h"

#include <vector>

namespace vembra::rag {

struct Retrieval;

// Grades the passages found. Where they answer a question only in part, and it isn't restricted to anything, one more
// search may add up to two.
CragEvaluation correct_weak_result(
    Retrieval&, std::vector<records::ChatCitation>& passages, std::vector<TdRrfScoreDetail> const& details);

} // namespace vembra::rag
