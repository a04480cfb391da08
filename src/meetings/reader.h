#pragma once

#include "meetings/note.h"

#include <stop_token>

namespace vembra::llm {
struct Analyst;
}

namespace vembra::meetings {

// What a language model reads out of a meeting. Nothing when there is none, or when it fails.
std::optional<Outcome> outcome_by_model(
    llm::Analyst const&, Conversation const&, int64_t now_ms, std::stop_token const&);

} // namespace vembra::meetings
