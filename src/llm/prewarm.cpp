#include "base/log.h"
#include "base/text.h"
#include "llm/bridge.h"
#include "llm/engines/request_json.h"
#include "llm/local/discovery.h"
#include "llm/local/model_files.h"
#include "net/reachable.h"
#include "net/url.h"

#include <algorithm>

namespace vembra::llm {

static constexpr std::string_view TARGET = "vembra_core::llm";

static bool prewarm_own_server(LlmBridge& bridge, LlmSettings const& settings, std::stop_token stop)
{
    if (bridge.own_server().status().is_running)
        return true;
    auto const models = list_local_gguf_models();
    std::string_view const wanted = text::trim(settings.active_model);
    bool const is_named = text::ends_with_ignoring_ascii_case(wanted, ".gguf");
    auto const model = std::ranges::find_if(models,
        [&](GgufModelInfo const& one) { return !is_named || text::equals_ignoring_ascii_case(one.filename, wanted); });
    if (model == models.end())
        return false;
    if (!find_llama_server_binary()) {
        log::info(TARGET, "[LlmBridge] Skipping GGUF prewarm: llama-server binary not installed locally");
        return false;
    }
    auto const running = bridge.own_server().ensure(model->filename, LlamaServer::Install::Never, stop);
    if (!running)
        log::warn(TARGET, "[LlmBridge] Non-fatal GGUF prewarm failure: {}", running.error().message);
    return running.has_value();
}

// The listed name of the chosen model; a cloud model's name means any.
static std::string served_name(std::vector<ServedModel> const& served, std::string_view wanted)
{
    for (std::string const& name : {std::string(wanted), std::string(wanted) + ":latest"}) {
        for (ServedModel const& model : served) {
            if (text::equals_ignoring_ascii_case(model.name, name))
                return model.name;
        }
        if (text::contains(wanted, ':'))
            break;
    }
    return is_cloud_model_name(wanted) && !served.empty() ? served.front().name : "";
}

static bool prewarm_ollama(LlmBridge& bridge, LlmSettings const& settings, std::stop_token stop)
{
    std::string endpoint(text::trim(settings.local_endpoint));
    if (endpoint.empty() || text::contains(endpoint, ":8080"))
        endpoint = bridge.endpoints().ollama;
    auto const served = served_by_ollama(bridge.client(), endpoint, std::chrono::milliseconds(1200));
    std::string const model = served ? served_name(*served, text::trim(settings.active_model)) : "";
    if (model.empty())
        return false;
    net::HttpRequest request = json_post(net::join_url(endpoint, "/api/generate"),
        {{"model", model}, {"prompt", ""}, {"stream", false}, {"keep_alive", "15m"}});
    request.time_limit = std::chrono::seconds(15);
    auto const loaded = bridge.client().send(request, stop);
    if (!loaded)
        log::warn(TARGET, "[LlmBridge] Ollama prewarm /api/generate failed: {}", loaded.error().message);
    return loaded && loaded->is_success();
}

Result<bool> LlmBridge::prewarm_local_llm(std::stop_token stop)
{
    LlmSettings const settings = load_llm_settings(*m_storage).value_or(LlmSettings());
    if (settings.active_tier != records::ModelTier::Local)
        return false;
    if (uses_own_server(settings))
        return prewarm_own_server(*this, settings, stop);
    return settings.active_provider == LlmProvider::Ollama && prewarm_ollama(*this, settings, stop);
}

} // namespace vembra::llm
