#pragma once

#include "rag/candidate.h"

#include <vector>

namespace vembra::rag {

struct Retrieval;

struct SelectedPassages {
    std::vector<records::ChatCitation> passages;
    std::vector<TdRrfScoreDetail> details; // of each passage, in the same order
};

// The few of all candidates that an answer will rest on: what the question rules out goes, neighbouring passages become
// one, no source crowds out the others, and every document that the question names has its say.
SelectedPassages select_passages(Retrieval&, std::vector<TdRrfScoreDetail> const& ranking);

} // namespace vembra::rag
