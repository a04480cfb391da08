#pragma once

#include "llm/prompt/conversation.h"
#include "llm/prompt/system_prompt.h"

#include <cstdint>

namespace vembra::llm {

struct FittedPrompt {
    std::string system_prompt;
    std::vector<ChatTurn> turns;
    uint64_t prompt_tokens = 0; // estimated, as everything here
    uint32_t answer_token_cap = 0;
    bool overflow = false; // it doesn't fit, whatever was left out
};

// Fits instructions, passages, conversation and answer into the window of a local model. The oldest turns go first,
// then passages are cut and left out, the weakest first.
FittedPrompt fit_prompt_to_context(
    PromptInputs const&, CitationList, std::vector<ChatTurn> turns, uint32_t max_tokens, size_t context_window);

} // namespace vembra::llm
