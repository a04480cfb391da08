#include "llm/settings.h"

#include "llm/local/discovery.h"
#include "llm/local/model_files.h"
#include "net/http_client.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "support/http_server.h"
#include "support/temporary_storage.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::llm;
using records::ModelTier;
using testing::HasSubstr;

namespace {
struct LlmSettingsTest : testing::Test {
    void add_model(std::string const& name) { std::ofstream(models_dir() / name) << "GGUF"; }
    test::TemporaryStorage storage;
};
constexpr char OWN[] = "http://127.0.0.1:auto";
} // namespace

TEST_F(LlmSettingsTest, older_and_inconsistent_records_are_put_right)
{
    LlmSettings const defaults;
    EXPECT_EQ(load_llm_settings(*storage).value(), defaults);
    add_model("b.gguf");
    add_model("a_q8_0.GGUF");
    EXPECT_EQ(load_llm_settings(*storage)->active_model, "a_q8_0.GGUF");

    struct Case {
        char const* stored;
        LlmProvider provider;
        char const* model;
        char const* endpoint;
    };
    constexpr Case CASES[] = {
        {"{}", LlmProvider::Ollama, "qwen2.5:3b", "http://127.0.0.1:11434"},
        {R"({"tier": "cloud", "provider": "anthropic", "model": "m", "old": 1})", LlmProvider::Claude, "m",
            "http://127.0.0.1:11434"},
        {R"({"endpoint": "http://10.0.0.1:8080"})", LlmProvider::Ollama, "qwen2.5:3b", "http://127.0.0.1:11434"},
        {R"({"provider": "lm_studio", "endpoint": "http://10.0.0.1:8080"})", LlmProvider::LmStudio, "qwen2.5:3b",
            "http://10.0.0.1:8080"},
        {R"({"activeModel": "x.gguf"})", LlmProvider::LocalGguf, "x.gguf", OWN},
        {R"({"activeModel": "x.Gguf"})", LlmProvider::Ollama, "x.Gguf", "http://127.0.0.1:11434"},
        {R"({"provider": "gguf"})", LlmProvider::LocalGguf, "a_q8_0.GGUF", OWN},
        {R"({"provider": "gguf", "model": "x.gguf", "endpoint": "http://127.0.0.1:9"})", LlmProvider::LocalGguf,
            "x.gguf", "http://127.0.0.1:9"},
        // What a local model was called says nothing to the cloud that is asked now.
        {R"({"activeTier": "byokCloud", "provider": "claude", "model": "qwen2.5:3b"})", LlmProvider::Claude, "",
            "http://127.0.0.1:11434"},
        {R"({"activeTier": "byokCloud", "provider": "openAi", "model": "x.gguf"})", LlmProvider::OpenAi, "",
            "http://127.0.0.1:11434"},
        {R"({"activeTier": "byokCloud", "provider": "openAi", "model": "ft:gpt-4o:us"})", LlmProvider::OpenAi,
            "ft:gpt-4o:us", "http://127.0.0.1:11434"},
        // An address that only holds the word is the user's own.
        {R"({"endpoint": "http://automation:11434"})", LlmProvider::Ollama, "qwen2.5:3b", "http://automation:11434"},
    };
    for (Case const& c : CASES) {
        ASSERT_TRUE(storage::set_setting(*storage, "llm_settings", c.stored));
        LlmSettings const settings = load_llm_settings(*storage).value();
        EXPECT_EQ(settings.active_provider, c.provider) << c.stored;
        EXPECT_EQ(settings.active_model, c.model) << c.stored;
        EXPECT_EQ(settings.local_endpoint, c.endpoint) << c.stored;
    }
    for (char const* broken : {"[", R"({"maxTokens": -1})", R"({"maxTokens": 1.5})", R"({"temperature": null})",
             R"({"provider": "azure"})", R"({"model": "a", "activeModel": "b"})"}) {
        ASSERT_TRUE(storage::set_setting(*storage, "llm_settings", broken));
        EXPECT_THAT(load_llm_settings(*storage).error().message, testing::StartsWith("Invalid llm_settings JSON: "));
        EXPECT_EQ(load_llm_settings_or_default(*storage).value(), defaults);
    }
}

TEST(LlmSettings, tell_local_models_from_those_of_clouds)
{
    for (char const* name : {"gpt-4o", "GPT-5-mini", "o3", "claude-sonnet-4-6", " gemini-2.5-flash "})
        EXPECT_TRUE(is_cloud_model_name(name)) << name;
    for (char const* name : {"gpt-oss:20b", "openai/gpt-oss-20b", "qwen2.5:3b", "solar-pro1", "o1:latest", ""})
        EXPECT_FALSE(is_cloud_model_name(name)) << name;
}

TEST_F(LlmSettingsTest, are_stored_in_one_form)
{
    ASSERT_TRUE(save_llm_settings(
        *storage, {.active_provider = LlmProvider::LmStudio, .active_model = "m", .local_endpoint = OWN}));
    EXPECT_EQ(*storage::get_setting(*storage, "llm_settings").value(),
        R"({"activeTier":"local","activeProvider":"localGguf","activeModel":"m","localEndpoint":"http://127.0.0.1:auto",)"
        R"("hasGeminiKey":false,"hasClaudeKey":false,"hasOpenaiKey":false,"temperature":0.2,"maxTokens":1500})");
}

TEST_F(LlmSettingsTest, a_chosen_model_file_comes_into_the_models_folder_whole_or_not_at_all)
{
    std::filesystem::path const found = storage.home() / "Downloads";
    std::filesystem::create_directories(found);
    std::ofstream(found / "M.GGUF") << "GGUF";
    DiscoveredSystemModel model {.id = "M.GGUF", .file_path = found / "M.GGUF"};
    LlmSettings const settings =
        settings_with_activated_model(model, {.active_tier = ModelTier::ByokCloud, .max_tokens = 7}).value();
    EXPECT_EQ(settings,
        (LlmSettings {.active_provider = LlmProvider::LocalGguf,
            .active_model = "M.GGUF",
            .local_endpoint = OWN,
            .max_tokens = 7}));
    EXPECT_EQ(std::filesystem::file_size(models_dir() / "M.GGUF"), 4);

    for (char const* name : {"sub/model.gguf", ".gguf", " ", "..gguf", "tab\t.gguf"}) {
        model.id = name;
        EXPECT_FALSE(settings_with_activated_model(model, {})) << name;
    }
    model = {.id = "llama3", .provider = LlmProvider::LmStudio};
    EXPECT_EQ(settings_with_activated_model(model, {})->local_endpoint, "http://127.0.0.1:1234/v1");
}

TEST_F(LlmSettingsTest, models_are_found_wherever_they_lie)
{
    test::HttpServer services;
    net::Endpoints const endpoints {.ollama = services.url(), .lm_studio = services.url()};
    auto const client = net::make_http_client();
    auto const names = [&] {
        std::vector<std::string> names;
        for (DiscoveredSystemModel const& model : discover_local_models(
                 *client, endpoints, {.active_provider = LlmProvider::LocalGguf, .active_model = "B.GGUF"}))
            names.push_back(model.id + (model.is_active ? "*" : ""));
        return names;
    };
    for (char const* file :
        {".cache/huggingface/hub/models--x/snapshots/1/c.gguf", ".lmstudio/models/a/b.gguf", "Downloads/deep/d.gguf",
            "Downloads/.hidden/e.gguf", ".ollama/models/manifests/registry.ollama.ai/library/phi/mini"}) {
        std::filesystem::create_directories((storage.home() / file).parent_path());
        std::ofstream(storage.home() / file) << "GGUF";
    }
    add_model("b.gguf");
    EXPECT_THAT(names(), testing::ElementsAre("b.gguf*", "phi:mini", "c.gguf"));

    services.set("/api/tags", {.body = R"({"models": [{"name": "qwen2.5:3b", "size": 7}, {"size": 1}]})"});
    services.set("/v1/models", {.body = R"({"data": [{"id": "granite"}]})"});
    EXPECT_THAT(names(), testing::ElementsAre("b.gguf*", "qwen2.5:3b", "granite", "c.gguf"));
}
