#pragma once

#include "rag/search.h"
#include "records/knowledge.h"
#include "records/meetings.h"

// Short records as things that may answer, however they were found.
namespace vembra::rag::heads {

RetrievalCandidate record_candidate(Search const&, records::DecisionOrNote const&);
RetrievalCandidate record_candidate(Search const&, records::MeetingRecord const&); // as a whole

} // namespace vembra::rag::heads
