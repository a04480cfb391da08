#include "daemon/runtime/model_setup.h"

#include "base/text.h"
#include "llm/bridge.h"
#include "llm/local/model_download.h"
#include "llm/local/runner.h"
#include "storage/storage.h"

#include <algorithm>

namespace vembra::daemon {

using llm::DiscoveredSystemModel;
using llm::LlmProvider;
using llm::LlmSettings;

std::vector<DiscoveredSystemModel> discover_system_models(llm::LlmBridge& bridge, LlmSettings const& settings)
{
    auto models = llm::discover_local_models(bridge.client(), bridge.endpoints(), settings);
    llm::GgufRuntimeStatus const own = bridge.own_server().status();
    for (DiscoveredSystemModel& model : models) {
        if (own.is_running && model.provider == LlmProvider::LocalGguf
            && text::equals_ignoring_ascii_case(text::trim(model.id), text::trim(own.loaded_model.value_or("")))) {
            model.is_running = true;
            model.endpoint = own.endpoint;
        }
    }
    return models;
}

Result<LlmSettings> activate_system_model(llm::LlmBridge& bridge, DiscoveredSystemModel const& model)
{
    LlmSettings const settings =
        TRY(llm::settings_with_activated_model(model, TRY(llm::load_llm_settings_or_default(bridge.storage()))));
    TRY(llm::save_llm_settings(bridge.storage(), settings));
    return settings;
}

static Result<LlmSettings> save_choice(
    llm::LlmBridge& bridge, LlmProvider provider, std::string model, std::string_view endpoint)
{
    LlmSettings settings = TRY(llm::load_llm_settings_or_default(bridge.storage()));
    settings.active_tier = records::ModelTier::Local;
    settings.active_provider = provider;
    settings.active_model = std::move(model);
    settings.local_endpoint = endpoint;
    TRY(llm::save_llm_settings(bridge.storage(), settings));
    return settings;
}

static Result<LlmSettings> install_preset(
    llm::LlmBridge& bridge, std::string_view wanted, std::stop_token stop, llm::OnProgress const& on_progress)
{
    auto const presets = llm::builtin_model_presets(bridge.endpoints(), bridge.catalogue());
    auto preset = std::ranges::find_if(presets, [&](llm::GgufCatalogEntry const& one) {
        return text::equals_ignoring_ascii_case(one.model_id, wanted)
            || text::equals_ignoring_ascii_case(one.filename, wanted);
    });
    if (preset == presets.end())
        preset = presets.begin();
    TRY(llm::download_gguf_model_file(bridge.client(), bridge.endpoints(), bridge.catalogue(),
        {preset->download_url, preset->filename, preset->sha256}, on_progress, stop));
    (void)llm::locate_llama_server(bridge.client(), bridge.endpoints(), bridge.storage().protector(), stop);
    return save_choice(bridge, LlmProvider::LocalGguf, preset->filename, llm::OWN_SERVER_ENDPOINT);
}

Result<LlmSettings> setup_system_model(llm::LlmBridge& bridge, std::string_view model,
    std::optional<LlmProvider> preferred, std::stop_token stop, llm::OnProgress const& on_progress)
{
    std::string const wanted(text::trim(model));
    auto const found = discover_system_models(bridge, TRY(llm::load_llm_settings_or_default(bridge.storage())));
    auto const match = std::ranges::find_if(found, [&](DiscoveredSystemModel const& one) {
        return text::equals_ignoring_ascii_case(one.id, wanted) || text::contains_ignoring_ascii_case(one.name, wanted);
    });
    if (match != found.end()) {
        // What is missing yet is told when the model is first asked.
        if (match->provider == LlmProvider::LocalGguf)
            (void)llm::locate_llama_server(bridge.client(), bridge.endpoints(), bridge.storage().protector(), stop);
        return activate_system_model(bridge, *match);
    }

    std::string const& ollama = bridge.endpoints().ollama;
    bool const has_ollama = llm::served_by_ollama(bridge.client(), ollama, std::chrono::milliseconds(800)).has_value();
    if (!has_ollama || preferred == LlmProvider::LocalGguf)
        return install_preset(bridge, wanted, stop, on_progress);
    std::string const pulled = wanted.ends_with(".gguf") ? "qwen2.5:3b" : wanted;
    TRY(llm::pull_ollama_model(bridge.client(), ollama, pulled, stop));
    return save_choice(bridge, LlmProvider::Ollama, pulled, ollama);
}

} // namespace vembra::daemon
