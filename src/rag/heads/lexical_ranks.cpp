#include "rag/heads/heads.h"
#include "rag/retrieval.h"

namespace vembra::rag::heads {

void assign_lexical_ranks(Retrieval& retrieval)
{
    uint64_t rank = 0;
    for (std::string const& item_id : retrieval.lexical_order) {
        ++rank;
        RetrievalCandidate* const candidate = retrieval.candidates.lookup(item_id);
        if (candidate && !candidate->fts_rank)
            candidate->fts_rank = rank;
    }
}

} // namespace vembra::rag::heads
