#pragma once

#include "base/result.h"
#include "llm/prompt/conversation.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::llm {

// What keeps a small model from running on.
struct LocalGenerationGuards {
    std::vector<std::string> stop; // texts that end the answer
    uint32_t token_cap = 0;
    float repeat_penalty = 1.12f;
    std::optional<uint32_t> repeat_last_n;
    std::optional<size_t> context_size;
};
LocalGenerationGuards default_local_guards(uint32_t token_cap);
LocalGenerationGuards own_server_guards(uint32_t token_cap); // which also end a model that repeats its instructions

struct ModelRequest {
    std::string endpoint;
    std::string model;
    std::string system_prompt;
    std::vector<ChatTurn> turns;
    float temperature = 0.2f;
    std::optional<LocalGenerationGuards> guards = {};
    bool wants_json = false; // one object, where the server can hold its model to that
};

// Takes the text of an answer as it comes. Its error ends the answer: whoever reads it is gone.
using EmitText = std::function<Result<void>(std::string_view)>;

} // namespace vembra::llm
