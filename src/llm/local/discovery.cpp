#include "llm/local/discovery.h"

#include "base/text.h"
#include "llm/local/model_files.h"
#include "net/http_client.h"
#include "net/url.h"
#include "platform/data_folders.h"
#include "records/record.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <tuple>

namespace fs = std::filesystem;

namespace vembra::llm {

using Json = nlohmann::json;

records::EnumTexts const& texts_of(DiscoveredModelSource)
{
    static records::EnumTexts const texts {.names = {"runningOllama", "runningLmStudio", "runningLlamaServer",
                                               "vembraVault", "lmStudioCache", "huggingFaceCache", "systemDownloads"}};
    return texts;
}

records::RecordTable const& DiscoveredSystemModel::record()
{
    using M = DiscoveredSystemModel;
    using records::field;
    static records::RecordTable const table("DiscoveredSystemModel", "",
        {
            field(&M::id, "id"),
            field(&M::name, "name"),
            field(&M::provider, "provider"),
            field(&M::endpoint, "endpoint"),
            field(&M::source, "source"),
            field(&M::file_path, "file_path"),
            field(&M::size_bytes, "size_bytes"),
            field(&M::is_running, "is_running"),
            field(&M::is_active, "is_active"),
            field(&M::is_recommended, "is_recommended"),
        });
    return table;
}

namespace {
// The objects of a list in a service's answer. Who doesn't answer in JSON is another program on the same port.
std::optional<std::vector<ServedModel>> served(net::HttpClient& client, std::string const& url,
    std::chrono::milliseconds patience, char const* list, char const* name)
{
    auto const response = client.send({.url = url, .connect_limit = patience, .time_limit = patience});
    if (!response || !response->is_success())
        return std::nullopt;
    std::vector<ServedModel> models;
    Json const answer = Json::parse(response->body, nullptr, false);
    if (answer.is_discarded())
        return std::nullopt;
    if (!answer.is_object() || !answer.contains(list) || !answer[list].is_array())
        return models;
    for (Json const& model : answer[list]) {
        if (!model.is_object() || !model.contains(name) || !model[name].is_string())
            continue;
        bool const has_size = model.contains("size") && model["size"].is_number_unsigned();
        models.push_back({model[name], has_size ? model["size"].get<uint64_t>() : 0});
    }
    return models;
}
} // namespace

std::optional<std::vector<ServedModel>> served_by_ollama(
    net::HttpClient& client, std::string const& endpoint, std::chrono::milliseconds patience)
{
    return served(client, net::join_url(endpoint, "/api/tags"), patience, "models", "name");
}

std::optional<std::vector<ServedModel>> served_by_lm_studio(
    net::HttpClient& client, std::string const& endpoint, std::chrono::milliseconds patience)
{
    return served(client, net::join_url(endpoint, "/v1/models"), patience, "data", "id");
}

std::string friendly_model_name(std::string_view model)
{
    struct Known {
        std::vector<std::string_view> beginnings;
        std::vector<std::string_view> sizes; // one of them stands in the name
        std::string_view name;
    };
    static std::vector<Known> const known = {
        {{"qwen2.5"}, {"3b", "3B"}, "Qwen 2.5 (3B Instruct) — SOTA Reasoning"},
        {{"qwen2.5"}, {"7b", "7B"}, "Qwen 2.5 (7B Instruct)"},
        {{"llama3.2", "llama-3.2"}, {"3b", "3B"}, "Llama 3.2 (3B Instruct) — Fast Conversational"},
        {{"llama3.2", "llama-3.2"}, {"1b", "1B"}, "Llama 3.2 (1B Instruct) — Lightweight"},
        {{"deepseek-r1"}, {""}, "DeepSeek R1 — Chain of Thought Reasoning"},
        {{"smollm2"}, {""}, "SmolLM2 (1.7B Instruct) — Ultra Low RAM"},
    };
    std::string const lowered = text::ascii_lower(model);
    for (Known const& one : known) {
        if (text::starts_with_any(lowered, one.beginnings) && text::contains_any(model, one.sizes))
            return std::string(one.name);
    }
    return display_name_of(model);
}

namespace {
class Discovery {
public:
    Discovery(net::HttpClient& client, net::Endpoints const& endpoints, LlmSettings const& settings)
        : m_client(client)
        , m_endpoints(endpoints)
        , m_settings(settings)
    {
    }

    std::vector<DiscoveredSystemModel> run()
    {
        bool const ollama_answers = ask_ollama();
        ask_lm_studio();
        look_into_own_folder();
        if (auto const home = platform::home_folder()) {
            using enum DiscoveredModelSource;
            look_into(*home / ".cache/lm-studio/models", 4, 15, LmStudioCache);
            look_into(*home / ".lmstudio/models", 4, 15, LmStudioCache);
            look_into(*home / ".cache/huggingface/hub", 4, 15, HuggingFaceCache);
            look_into(*home / "Downloads", 1, 10, SystemDownloads);
            if (!ollama_answers)
                read_manifests(*home / ".ollama/models/manifests" / m_endpoints.ollama_registry / "library");
        }
        std::ranges::stable_sort(m_models, {}, [](DiscoveredSystemModel const& model) {
            return std::tuple(!model.is_active, !model.is_recommended, !model.is_running, std::string_view(model.name));
        });
        return std::move(m_models);
    }

private:
    static constexpr auto PATIENCE = std::chrono::milliseconds(900);

    bool ask_ollama()
    {
        auto const served = served_by_ollama(m_client, m_endpoints.ollama, PATIENCE);
        for (ServedModel const& model : served.value_or(std::vector<ServedModel>())) {
            add({.id = model.name,
                .provider = LlmProvider::Ollama,
                .endpoint = m_endpoints.ollama,
                .source = DiscoveredModelSource::RunningOllama,
                .size_bytes = model.size_bytes,
                .is_running = true,
                .is_active = is_chosen(LlmProvider::Ollama, model.name),
                .is_recommended =
                    text::contains_any(text::ascii_lower(model.name), {"qwen2.5", "llama3.2", "deepseek-r1"})});
        }
        return served.has_value();
    }

    void ask_lm_studio()
    {
        auto const served = served_by_lm_studio(m_client, m_endpoints.lm_studio, PATIENCE);
        for (ServedModel const& model : served.value_or(std::vector<ServedModel>())) {
            add({.id = model.name,
                .provider = LlmProvider::LmStudio,
                .endpoint = m_endpoints.lm_studio + "/v1",
                .source = DiscoveredModelSource::RunningLmStudio,
                .is_running = true,
                .is_active = is_chosen(LlmProvider::LmStudio, model.name),
                .is_recommended = true});
        }
    }

    void look_into_own_folder()
    {
        for (fs::path const& file : collect_gguf_files(models_dir(), 1, 20)) {
            std::string const name = file.filename().string();
            add_file(file, DiscoveredModelSource::VembraVault);
            m_models.back().is_active = is_chosen(LlmProvider::LocalGguf, name);
            m_models.back().is_recommended = is_default_model_file(name);
        }
    }

    void look_into(fs::path const& folder, int depth, size_t most, DiscoveredModelSource source)
    {
        for (fs::path const& file : collect_gguf_files(folder, depth, most)) {
            bool const is_known = std::ranges::any_of(m_models, [name = file.filename().string()](auto const& model) {
                return text::equals_ignoring_ascii_case(model.id, name);
            });
            if (!is_known)
                add_file(file, source);
        }
    }

    // What the service has on disk while it doesn't run: a folder for each model, a file for each of its tags.
    void read_manifests(fs::path const& library)
    {
        for (fs::path const& model : entries_of(library)) {
            for (fs::path const& tag : entries_of(model)) {
                add({.id = model.filename().string() + ":" + tag.filename().string(),
                    .provider = LlmProvider::Ollama,
                    .endpoint = m_endpoints.ollama,
                    .source = DiscoveredModelSource::RunningOllama,
                    .is_recommended = true});
            }
        }
    }

    static std::vector<fs::path> entries_of(fs::path const& folder)
    {
        std::vector<fs::path> entries;
        std::error_code error;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
            entries.push_back(entry->path());
        return entries;
    }

    static std::vector<fs::path> collect_gguf_files(fs::path const& folder, int depth, size_t most)
    {
        std::vector<fs::path> files;
        collect(folder, depth, most, files);
        return files;
    }
    static void collect(fs::path const& folder, int depth, size_t most, std::vector<fs::path>& files)
    {
        std::error_code unreadable;
        for (fs::path const& entry : depth > 0 ? entries_of(folder) : std::vector<fs::path>()) {
            if (files.size() >= most)
                return;
            std::string const name = entry.filename().string();
            if (fs::is_regular_file(entry, unreadable) && has_model_extension(entry) && text::is_valid(name))
                files.push_back(entry);
            else if (fs::is_directory(entry, unreadable) && !name.starts_with(".") && name != "node_modules")
                collect(entry, depth - 1, most, files);
        }
    }

    void add_file(fs::path const& file, DiscoveredModelSource source)
    {
        std::error_code unreadable;
        uint64_t const size = fs::file_size(file, unreadable);
        add({.id = file.filename().string(),
            .endpoint = std::string(OWN_SERVER_ENDPOINT),
            .source = source,
            .file_path = text::repaired(file.string()),
            .size_bytes = unreadable ? 0 : size});
    }
    void add(DiscoveredSystemModel model)
    {
        model.name = friendly_model_name(model.id);
        m_models.push_back(std::move(model));
    }

    bool is_chosen(LlmProvider provider, std::string_view model) const
    {
        return m_settings.active_provider == provider
            && text::equals_ignoring_ascii_case(m_settings.active_model, model);
    }

    net::HttpClient& m_client;
    net::Endpoints const& m_endpoints;
    LlmSettings const& m_settings;
    std::vector<DiscoveredSystemModel> m_models;
};
} // namespace

std::vector<DiscoveredSystemModel> discover_local_models(
    net::HttpClient& client, net::Endpoints const& endpoints, LlmSettings const& settings)
{
    return Discovery(client, endpoints, settings).run();
}

} // namespace vembra::llm
