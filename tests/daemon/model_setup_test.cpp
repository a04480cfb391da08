#include "daemon/runtime/model_setup.h"

#include "llm/bridge.h"
#include "support/http_server.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::daemon;
using llm::LlmProvider;
using testing::HasSubstr;

TEST(ModelSetup, uses_what_is_there_before_it_downloads_anything)
{
    test::HttpServer ollama;
    test::TemporaryStorage const storage;
    llm::LlmBridge bridge(storage.shared(), nullptr,
        {.model_hub = "https://127.0.0.1:1", .ollama = ollama.url(), .lm_studio = ollama.url()});
    // Nobody answers, and no model may come without a digest.
    EXPECT_THAT(setup_system_model(bridge, "smollm3-3b-instruct", {}).error().message,
        HasSubstr("unverified GGUF download for 'SmolLM3-3B-Q4_K_M.gguf'"));

    ollama.set("/api/tags", {.body = R"({"models": [{"name": "qwen2.5:3b"}]})"});
    EXPECT_EQ(setup_system_model(bridge, " QWEN2.5:3B ", {})->active_model, "qwen2.5:3b");
    ollama.set("/api/pull", {.status = 500, .body = "no such model"});
    EXPECT_EQ(setup_system_model(bridge, "phi4", {}).error().message,
        "Ollama pull failed (500 Internal Server Error: no such model)");
    EXPECT_EQ(llm::load_llm_settings(*storage)->active_model, "qwen2.5:3b");
    ollama.set("/api/pull", {.body = "{}"});
    llm::LlmSettings const settings = setup_system_model(bridge, "phi4", {}).value();
    EXPECT_EQ(settings.active_provider, LlmProvider::Ollama);
    EXPECT_EQ(settings.active_model, "phi4");
    EXPECT_EQ(settings.local_endpoint, ollama.url());
    EXPECT_FALSE(setup_system_model(bridge, "phi4", LlmProvider::LocalGguf));

    ollama.set("/api/generate", {.body = "{}"});
    EXPECT_FALSE(bridge.prewarm_local_llm().value()); // the service doesn't list it
    ollama.set("/api/tags", {.body = R"({"models": [{"name": "gpt-oss:20b"}, {"name": "phi4:latest"}]})"});
    EXPECT_TRUE(bridge.prewarm_local_llm().value());
    EXPECT_THAT(ollama.last_request(), HasSubstr(R"("model":"phi4:latest")"));
}
