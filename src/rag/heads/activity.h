#pragma once

#include "rag/search.h"
#include "records/activity.h"

#include <vector>

// What the heads and the timeline share of the user's activity.
namespace vembra::rag::heads {

RetrievalCandidate candidate_of(records::ActivitySession const&);

std::vector<RetrievalCandidate> sessions_about(Search&); // what the question asks, best first

// Edits of files, the oldest first; of each file only the last.
std::vector<RetrievalCandidate> edits_between(Search&, int64_t start_ms, int64_t end_ms);

} // namespace vembra::rag::heads
