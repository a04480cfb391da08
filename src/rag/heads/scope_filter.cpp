#include "rag/heads/heads.h"
#include "rag/retrieval.h"

namespace vembra::rag::heads {

void remove_out_of_scope(Retrieval& retrieval)
{
    bool const has_branches = !retrieval.scope.branch_scopes.empty();
    DocumentNames const& files = retrieval.files;
    if (!has_branches && files.empty())
        return;
    retrieval.candidates.remove_if([&](RetrievalCandidate const& candidate) {
        return (!files.empty() && !files.match(candidate.file_path_or_url, candidate.title))
            || (has_branches && !candidate.matches_filter_tokens);
    });
}

} // namespace vembra::rag::heads
