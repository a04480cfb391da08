#pragma once

#include "rag/search.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// Goes down the ranking: takes what the question wants, shows of each passage the part that fits it, and leaves out
// what has been shown already. Where several documents are named or all are summed up, none crowds out the others.
RetrievalResult select_passages(Search&, std::vector<TdRrfScoreDetail> const& ranking);

// What the program wrote about a document, without what it writes about all: "Key Takeaways:".
std::string without_labels(std::string_view overview);

// A file tells when it was written, and the memory only when it was last seen.
int64_t time_of(RetrievalCandidate const&);

} // namespace vembra::rag
