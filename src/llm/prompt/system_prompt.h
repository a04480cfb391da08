#pragma once

#include "base/time.h"
#include "rag/query/answer_constraints.h"
#include "rag/query/grounding_mode.h"
#include "rag/query/task_classifier.h"
#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::llm {

using CitationList = std::span<records::ChatCitation const>;

// What a model's instructions depend on besides the passages.
struct PromptInputs {
    std::string_view question;
    std::string_view diagnostic; // why a search came back empty, when that is known
    bool asks_for_active_window = false;
    rag::GroundingMode grounding_mode = rag::GroundingMode::VaultGrounded;
    rag::TaskClassification classification = {};
    rag::ConversationConstraints constraints = {};
    bool may_not_answer = false; // the passages; whoever reads them is to say so
    int64_t now_ms = 0;
    TimeZone zone = TimeZone::local();
};

// The first message to a model: who it is, what the question asks for, and the numbered passages. Every passage as it
// is stored.
std::string system_prompt_unbudgeted(PromptInputs const&, CitationList);

// The same in about `budget` tokens. The best passages stay whole longest, at least eight are told whatever the budget,
// and the best of all stand at both ends, where models look most.
std::string system_prompt_within_budget(PromptInputs const&, CitationList, size_t budget);

// The program's own words in all these, whatever the question.
std::vector<std::string_view> instruction_texts();

// The better one first; of equals the one that was found first.
bool ranks_before(records::ChatCitation const&, records::ChatCitation const&);

} // namespace vembra::llm
