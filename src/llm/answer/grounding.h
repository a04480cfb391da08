#pragma once

#include "rag/query/task_classifier.h"
#include "records/chat.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace vembra::llm {

// How much of what a model wrote the passages support.
struct Grounding {
    uint64_t grounded_claims = 0;
    uint64_t total_claims = 0;
    uint8_t confidence_percent = 0; // the share of its claims
};

Grounding measure_grounding(
    std::string_view answer, std::span<records::ChatCitation const> citations, rag::EmbedText const& embed = {});

} // namespace vembra::llm
