#pragma once

#include "llm/local/discovery.h"
#include "llm/local/model_download.h"
#include "llm/settings.h"

#include <optional>
#include <stop_token>
#include <string_view>
#include <vector>

namespace vembra::llm {
class LlmBridge;
}

namespace vembra::daemon {

// The models found on this machine, and which of them the program's own server has loaded.
std::vector<llm::DiscoveredSystemModel> discover_system_models(llm::LlmBridge&, llm::LlmSettings const&);

Result<llm::LlmSettings> activate_system_model(llm::LlmBridge&, llm::DiscoveredSystemModel const&);

// Does what it takes to have a local model: uses one that is there, or has the model service or the program itself
// download it. The settings change only at the end. `model` is a service's name, a file's, or that of a preset.
Result<llm::LlmSettings> setup_system_model(llm::LlmBridge&, std::string_view model,
    std::optional<llm::LlmProvider> preferred, std::stop_token = {}, llm::OnProgress const& = {});

} // namespace vembra::daemon
