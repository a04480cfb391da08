#pragma once

#include "rag/question.h"

#include <vector>

namespace vembra::rag {

// "What is due this week?", "What did I promise?": what was promised in meetings or noted as a task and isn't done, the
// first to be due first. Nothing when the question asks for something else: when the rent is due stands in the lease.
std::vector<records::ChatCitation> open_ends(Question const&, TimeZone const&, VaultReader&);

} // namespace vembra::rag
