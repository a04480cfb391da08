#include "llm/settings.h"

#include "base/text.h"
#include "llm/local/discovery.h"
#include "llm/local/model_files.h"
#include "platform/files.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/protected_settings.h"

#include <filesystem>
#include <fstream>
#include <vector>

namespace fs = std::filesystem;

namespace vembra::llm {

static constexpr std::string_view SETTING = "llm_settings";

records::EnumTexts const& texts_of(LlmProvider)
{
    constexpr int GGUF = int(LlmProvider::LocalGguf);
    constexpr int LM_STUDIO = int(LlmProvider::LmStudio);
    constexpr int CLAUDE = int(LlmProvider::Claude);
    constexpr int OPEN_AI = int(LlmProvider::OpenAi);
    static records::EnumTexts const texts {
        .names = {"ollama", "lmStudio", "localGguf", "gemini", "claude", "openAi", "extractive"},
        .spellings = {{"ollama", int(LlmProvider::Ollama)}, {"lmStudio", LM_STUDIO}, {"lm_studio", LM_STUDIO},
            {"gguf", GGUF}, {"localGguf", GGUF}, {"local_gguf", GGUF}, {"gemini", int(LlmProvider::Gemini)},
            {"anthropic", CLAUDE}, {"claude", CLAUDE}, {"openAi", OPEN_AI}, {"open_ai", OPEN_AI}, {"openai", OPEN_AI},
            {"extractive", int(LlmProvider::Extractive)}},
    };
    return texts;
}

std::string_view name_of(LlmProvider provider)
{
    return texts_of(provider).names[size_t(provider)];
}

records::RecordTable const& LlmSettings::record()
{
    using S = LlmSettings;
    using records::field;
    static records::RecordTable const table("LlmSettings", "",
        {
            field(&S::active_tier, "active_tier").or_read_as("tier").or_default(),
            field(&S::active_provider, "active_provider").or_read_as("provider").or_default(),
            field(&S::active_model, "active_model").or_read_as("model").or_default(),
            field(&S::local_endpoint, "local_endpoint").or_read_as("endpoint").or_default(),
            field(&S::has_gemini_key, "has_gemini_key").or_default(),
            field(&S::has_claude_key, "has_claude_key").or_default(),
            field(&S::has_openai_key, "has_openai_key").or_default(),
            field(&S::temperature, "temperature").or_default().never_null(),
            field(&S::max_tokens, "max_tokens").or_default(),
        });
    return table;
}

bool is_auto_endpoint(std::string_view endpoint)
{
    endpoint = text::trim(endpoint);
    if (size_t const scheme = endpoint.find("://"); scheme != endpoint.npos)
        endpoint.remove_prefix(scheme + 3);
    std::string_view const authority = endpoint.substr(0, endpoint.find('/'));
    return authority == "auto" || authority.ends_with(":auto");
}

bool names_model_file(std::string_view model)
{
    return text::ends_with_any(model, {".gguf", ".GGUF"});
}

bool uses_own_server(LlmSettings const& settings)
{
    return settings.active_provider == LlmProvider::LocalGguf || names_model_file(settings.active_model)
        || is_auto_endpoint(settings.local_endpoint);
}

static bool is_cloud_service(LlmProvider provider)
{
    return provider == LlmProvider::Gemini || provider == LlmProvider::Claude || provider == LlmProvider::OpenAi;
}

// "name:tag" is a local service's, "ft:name:owner" a cloud's.
static bool is_local_model_name(std::string_view model)
{
    std::string const name = text::ascii_lower(text::trim(model));
    return names_model_file(text::trim(model)) || text::contains(name, "gpt-oss")
        || (text::contains(name, ':') && !name.starts_with("ft:"));
}

bool is_cloud_model_name(std::string_view model)
{
    return !is_local_model_name(model)
        && text::starts_with_any(text::ascii_lower(text::trim(model)), {"gpt-", "o1", "o3", "claude", "gemini", "ft:"});
}

// Whatever else the settings say, a model file and the own server belong together. But a cloud that the user has chosen
// keeps the questions: the name of a local model is then left over from before, and the cloud's usual one is meant.
static void settle_own_server(LlmSettings& settings)
{
    bool const is_cloud =
        settings.active_tier == records::ModelTier::ByokCloud && is_cloud_service(settings.active_provider);
    if (is_cloud && is_local_model_name(settings.active_model))
        settings.active_model.clear();
    if (is_cloud)
        return;
    if (settings.active_provider == LlmProvider::LocalGguf || !uses_own_server(settings))
        return;
    settings.active_provider = LlmProvider::LocalGguf;
    settings.local_endpoint = OWN_SERVER_ENDPOINT;
}

static LlmSettings first_settings()
{
    LlmSettings settings;
    if (auto const models = list_local_gguf_models(); !models.empty()) {
        settings.active_provider = LlmProvider::LocalGguf;
        settings.active_model = models.front().filename;
        settings.local_endpoint = OWN_SERVER_ENDPOINT;
    }
    return settings;
}

Result<LlmSettings> load_llm_settings(storage::Storage& storage)
{
    std::optional<std::string> const stored = TRY(storage::get_setting(storage, SETTING));
    if (!stored)
        return first_settings();
    auto read = records::deserialize<LlmSettings>(*stored);
    if (!read)
        return fail(ErrorCode::Invalid, "Invalid llm_settings JSON: " + read.error().message);
    LlmSettings settings = std::move(*read);

    if (settings.active_provider == LlmProvider::Ollama && text::contains(settings.local_endpoint, ":8080"))
        settings.local_endpoint = OLLAMA_ENDPOINT; // an earlier version's own server
    settle_own_server(settings);
    if (settings.active_provider == LlmProvider::LocalGguf && !names_model_file(settings.active_model)) {
        auto const models = list_local_gguf_models();
        settings.active_model = models.empty() ? DEFAULT_MODEL_FILE : models.front().filename;
        settings.local_endpoint = OWN_SERVER_ENDPOINT;
    }
    return settings;
}

Result<LlmSettings> load_llm_settings_or_default(storage::Storage& storage)
{
    auto settings = load_llm_settings(storage);
    if (!settings && settings.error().code == ErrorCode::Invalid)
        return LlmSettings();
    return settings;
}

Result<void> save_llm_settings(storage::Storage& storage, LlmSettings settings)
{
    settle_own_server(settings);
    return storage::set_setting(storage, SETTING, records::serialize(settings));
}

static Result<void> copy_whole(fs::path const& source, fs::path const& target)
{
    std::ifstream file(source, std::ios::binary);
    auto copy = TRY(platform::FileReplacement::start(target));
    for (std::vector<char> piece(1 << 20); file.read(piece.data(), std::streamsize(piece.size())), file.gcount() > 0;)
        TRY(copy.write(bytes_of({piece.data(), size_t(file.gcount())})));
    if (!file.eof())
        return fail(ErrorCode::Io, "The model file can't be read: " + source.string());
    return copy.commit();
}

// A second name for the same file costs nothing; across file systems it has to be a copy.
static Result<void> bring_into_models_folder(fs::path const& file, fs::path const& target)
{
    std::error_code error;
    if (!fs::is_regular_file(file, error) || fs::exists(target, error))
        return {};
    fs::create_hard_link(file, target, error);
    return error ? copy_whole(file, target) : Result<void>();
}

Result<LlmSettings> settings_with_activated_model(DiscoveredSystemModel const& model, LlmSettings settings)
{
    settings.active_tier = records::ModelTier::Local;
    if (model.provider == LlmProvider::LocalGguf || names_model_file(model.id)) {
        std::string const filename = TRY(validate_target_filename(model.id));
        if (model.file_path)
            TRY(bring_into_models_folder(*model.file_path, models_dir() / filename));
        settings.active_provider = LlmProvider::LocalGguf;
        settings.active_model = filename;
        settings.local_endpoint = OWN_SERVER_ENDPOINT;
        return settings;
    }
    settings.active_provider = model.provider;
    settings.active_model = model.id;
    if (model.provider == LlmProvider::Ollama)
        settings.local_endpoint = model.endpoint.empty() ? OLLAMA_ENDPOINT : model.endpoint;
    else if (model.provider == LlmProvider::LmStudio)
        settings.local_endpoint = model.endpoint.empty() ? std::string(LM_STUDIO_ENDPOINT) + "/v1" : model.endpoint;
    return settings;
}

std::string user_key_setting(std::string_view service)
{
    return "byok_secret_v1:" + std::string(service);
}

SecretBytes user_key(storage::Storage& storage, LlmSettings const& settings)
{
    std::string_view const service = settings.active_provider == LlmProvider::OpenAi ? "openai"
        : settings.active_provider == LlmProvider::Claude                            ? "anthropic"
        : settings.active_provider == LlmProvider::Gemini                            ? "gemini"
                                                                                     : "";
    if (settings.active_tier != records::ModelTier::ByokCloud || service.empty())
        return {};
    auto key = storage::get_protected_setting(storage, user_key_setting(service));
    return key && *key ? std::move(**key) : SecretBytes();
}

} // namespace vembra::llm
