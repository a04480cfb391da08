#pragma once

#include "llm/settings.h"
#include "net/endpoints.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace vembra::net {
class HttpClient;
}

// The language models that this machine has already.
namespace vembra::llm {

enum class DiscoveredModelSource : uint8_t {
    RunningOllama,
    RunningLmStudio,
    RunningLlamaServer,
    VembraVault, // the program's own models folder
    LmStudioCache,
    HuggingFaceCache,
    SystemDownloads
};
records::EnumTexts const& texts_of(DiscoveredModelSource);

struct DiscoveredSystemModel {
    std::string id; // what to configure: a service's name for it, or a file's name
    std::string name;
    LlmProvider provider = LlmProvider::LocalGguf;
    std::string endpoint;
    DiscoveredModelSource source = DiscoveredModelSource::VembraVault;
    std::optional<std::string> file_path;
    uint64_t size_bytes = 0;
    bool is_running = false;
    bool is_active = false; // chosen in the settings
    bool is_recommended = false;

    static records::RecordTable const& record();
};

// Asks the services that run and looks where programs keep models. What doesn't answer adds nothing. The chosen model
// comes first, then recommended ones, then running ones.
std::vector<DiscoveredSystemModel> discover_local_models(net::HttpClient&, net::Endpoints const&, LlmSettings const&);

// What a service on this machine says its models are; nothing when it doesn't answer.
struct ServedModel {
    std::string name;
    uint64_t size_bytes = 0;
};
std::optional<std::vector<ServedModel>> served_by_ollama(
    net::HttpClient&, std::string const& endpoint, std::chrono::milliseconds patience);
std::optional<std::vector<ServedModel>> served_by_lm_studio(
    net::HttpClient&, std::string const& endpoint, std::chrono::milliseconds patience);

std::string friendly_model_name(std::string_view model);

} // namespace vembra::llm
