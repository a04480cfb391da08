#pragma once

#include "rag/candidate.h"
#include "rag/question.h"

#include <vector>

namespace vembra::rag {

// One row for each candidate, the best first. The lists of the heads are laid beside each other: each keeps its order,
// and what stands high in several comes first. What the question names goes before all else.
std::vector<TdRrfScoreDetail> fuse(Question const&, CandidateSet const&);

} // namespace vembra::rag
