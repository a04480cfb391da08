#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/chat.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}

namespace vembra::llm {

struct DiscoveredSystemModel;

// Who runs the model: a service on this machine, the program's own server with a model file, or a cloud service that
// the user has a key of.
enum class LlmProvider : uint8_t { Ollama, LmStudio, LocalGguf, Gemini, Claude, OpenAi, Extractive };
records::EnumTexts const& texts_of(LlmProvider);
std::string_view name_of(LlmProvider); // "lmStudio"

inline constexpr std::string_view OLLAMA_ENDPOINT = "http://127.0.0.1:11434";
inline constexpr std::string_view LM_STUDIO_ENDPOINT = "http://127.0.0.1:1234";
inline constexpr std::string_view OWN_SERVER_ENDPOINT = "http://127.0.0.1:auto"; // its port is chosen when it starts
inline constexpr std::string_view DEFAULT_MODEL_FILE = "Qwen3-4B-Instruct-2507-Q4_K_M.gguf";

// Which model answers. The keys themselves are kept elsewhere.
struct LlmSettings {
    records::ModelTier active_tier = records::ModelTier::Local;
    LlmProvider active_provider = LlmProvider::Ollama;
    std::string active_model = "qwen2.5:3b";
    std::string local_endpoint {OLLAMA_ENDPOINT};
    bool has_gemini_key = false;
    bool has_claude_key = false;
    bool has_openai_key = false;
    float temperature = 0.2f;
    uint32_t max_tokens = 1500;

    static records::RecordTable const& record();
    bool operator==(LlmSettings const&) const = default;
};

// ErrorCode::Invalid when what is stored isn't a record of settings. Older and inconsistent ones are put right.
Result<LlmSettings> load_llm_settings(storage::Storage&);
// The defaults take the place of what isn't a record, but never that of one that just can't be read for now: whoever
// saves afterwards would overwrite it.
Result<LlmSettings> load_llm_settings_or_default(storage::Storage&);
Result<void> save_llm_settings(storage::Storage&, LlmSettings);

// The settings with a model that was found on this machine. A model file from elsewhere is first brought into the
// models folder.
Result<LlmSettings> settings_with_activated_model(DiscoveredSystemModel const&, LlmSettings);

// The setting in which the user's own key of a cloud service is kept, sealed: "openai", "anthropic", "gemini".
std::string user_key_setting(std::string_view service);
// The key for the cloud service that the settings choose; empty when there is none.
SecretBytes user_key(storage::Storage&, LlmSettings const&);

bool is_auto_endpoint(std::string_view endpoint); // stands for the program's own server
bool names_model_file(std::string_view model);
bool uses_own_server(LlmSettings const&);
bool is_cloud_model_name(std::string_view model); // left over from another tier; no local engine knows it

} // namespace vembra::llm
