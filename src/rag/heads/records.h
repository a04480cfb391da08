#pragma once

#include "rag/search.h"
#include "records/knowledge.h"
#include "records/meetings.h"

#include <vector>

// Short records as things that may answer, however they were found.
namespace vembra::rag::heads {

RetrievalCandidate record_candidate(Search const&, records::DecisionOrNote const&);
RetrievalCandidate record_candidate(Search const&, records::MeetingRecord const&); // as a whole

// Decisions, windows and other records that hold what a question asks without speaking of them.
std::vector<RetrievalCandidate> records_about(Search&);

} // namespace vembra::rag::heads
