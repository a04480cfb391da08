#pragma once

#include "base/secret_bytes.h"
#include "llm/answer_events.h"
#include "llm/engines/engines.h"
#include "llm/local/llama_server.h"
#include "llm/local/model_catalogue.h"
#include "llm/settings.h"
#include "net/endpoints.h"
#include "rag/find_passages.h"
#include "records/vault_profile.h"

#include <memory>
#include <stop_token>

namespace vembra::llm {

// Stores one turn of a conversation, and gives it the clock stamp of that moment.
Result<void> store_chat_message(storage::Storage&, records::ChatMessage&);

// One question of a conversation with what was found for it.
struct AnswerRequest {
    LlmSettings settings;
    records::VaultProfile vault;
    std::string thread_id; // empty when nobody keeps the answer
    std::vector<records::ChatMessage> history; // before the question, oldest first
    std::string question; // as it was typed
    rag::RetrievalResult found;
    bool is_small_talk = false; // nothing was looked for
    SecretBytes cloud_key; // the user's own; empty when there is none
    bool needs_model = false; // an answer without one is no answer
};

// The language models of a program, and the way from a question to its answer. One object serves all conversations.
class LlmBridge {
public:
    explicit LlmBridge(std::shared_ptr<storage::Storage>, std::shared_ptr<net::HttpClient> = {}, net::Endpoints = {});
    ~LlmBridge();

    // Answers a question, tells the reader meanwhile, and stores the answer. Whoever writes it: when a local model
    // can't, the answer is put together from the passages. ErrorCode::Cancelled when the reader left before the end.
    Result<records::ChatMessage> generate(
        rag::RagEngineContext const&, AnswerRequest, AnswerEvents const&, std::stop_token = {});

    // Loads the chosen local model before the first question needs it. False when there was nothing to load.
    Result<bool> prewarm_local_llm(std::stop_token = {});

    void stop(); // ends what runs, also the program's own model server; nothing starts afterwards

    storage::Storage& storage() { return *m_storage; }
    net::HttpClient& client() { return *m_client; }
    net::Endpoints const& endpoints() const { return m_endpoints; }
    Reachability& reachability() { return m_reachability; }
    LlamaServer& own_server() { return m_own_server; }
    ModelCatalogue& catalogue() { return m_catalogue; }

private:
    std::shared_ptr<storage::Storage> m_storage;
    std::shared_ptr<net::HttpClient> m_client;
    net::Endpoints const m_endpoints;
    Reachability m_reachability;
    ModelCatalogue m_catalogue;
    LlamaServer m_own_server;
    std::stop_source m_stop;
};

} // namespace vembra::llm
