#pragma once

#include "base/secret_bytes.h"
#include "llm/documents/metadata.h"
#include "llm/settings.h"
#include "records/vault_profile.h"

#include <stop_token>

namespace vembra {
class Clock;
}

namespace vembra::llm {

class LlmBridge;

struct DocumentToAnalyze {
    std::string const& text;
    std::string const& name;
    records::DocumentSourceKind kind;
};

// Who describes documents, and under which rules.
struct Analyst {
    LlmBridge& models;
    Clock const& clock;
    LlmSettings const& settings;
    records::VaultProfile const& vault; // of the document
    SecretBytes cloud_key; // the user's own; empty when there is none
    bool is_asked = false; // by the user, for this text: otherwise none of it leaves the machine
};

struct JsonQuestion {
    std::string_view system_prompt;
    std::string prompt;
    bool restores_names = false; // that a cloud wasn't told, in its answer
};
// Asks the model that the settings name, or when that is elsewhere and nobody has asked, the own model server. Nothing
// when there is none; the own model server is asked only when it runs.
std::optional<Result<std::string>> ask_for_json(Analyst const&, JsonQuestion const&, std::stop_token const&);

// What a model says that a document is about; the heuristics complete what it left out. Nothing when the text is too
// poor, when there is no model, or when it fails. The own model server is asked only when it runs.
std::optional<records::NeuralDocumentIntelligence> analyze_document(
    Analyst const&, DocumentToAnalyze const&, std::stop_token = {});

// What a model's answer holds as JSON, also in a fence or between other words.
std::optional<std::string> json_in_answer(std::string_view answer);

} // namespace vembra::llm
