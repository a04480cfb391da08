#pragma once

#include "llm/bridge.h"
#include "llm/prompt/system_prompt.h"

// The steps of one answer. Only the bridge uses this.
namespace vembra::llm {

struct AnswerTurn {
    AnswerTurn(LlmBridge&, rag::RagEngineContext const&, AnswerRequest, AnswerEvents const&, std::stop_token);

    LlmBridge& bridge;
    rag::RagEngineContext const& engine;
    AnswerRequest request;
    AnswerEvents const& events;
    std::stop_token stop;

    std::string const message_id;
    int64_t const started_ns;
    std::optional<uint64_t> first_token_ms = {};
    std::string answer = {};

    // What the question is, known before anybody answers.
    std::vector<records::ChatCitation> passages = {};
    records::ChatRetrievalStats stats = {};
    rag::GroundingMode grounding_mode = {};
    rag::ConversationConstraints constraints = {};
    bool finds_nothing_in_scope = false; // and no model is to guess
    bool is_written_by_model = false; // and not put together from the passages

    records::ModelTier tier() const { return request.settings.active_tier; }
    uint64_t elapsed_ms() const;
    float temperature() const; // by the kind of answer, not by the settings
    PromptInputs prompt_inputs() const;
    std::vector<ChatTurn> conversation(size_t context_size, bool is_local) const; // as far as the question needs it

    Result<void> emit(std::string_view text); // as it comes from a model; an error when the reader has left
    void say(std::string_view text); // all at once
    void begin_anew(); // what was written so far is taken back
};

// Understands the question, settles the passages, and tells the reader of them.
void prepare_answer(AnswerTurn&);

// The answer that needs no model. It says how it came about when it quotes passages.
std::string extractive_answer(AnswerTurn const&);

Result<void> answer_with_local_model(AnswerTurn&);
Result<void> answer_with_cloud_model(AnswerTurn&);

// Checks the answer against its passages, stores it and tells the reader that it is whole.
Result<records::ChatMessage> complete_answer(AnswerTurn&);

// Markers that point to no passage go; code is left alone, where "[20]" is an index.
std::string normalize_citation_markers(std::string_view answer, size_t passage_count);
bool is_no_evidence_answer(std::string_view answer);

} // namespace vembra::llm
