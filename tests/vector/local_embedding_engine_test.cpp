#include "vector/local_embedding_engine.h"

#include "crypto/hash.h"
#include "platform/files.h"
#include "support/embedding_model.h"
#include "support/http_server.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::vector;

namespace {

struct EmbeddingEngineTest : testing::Test {
    EmbeddingEngineTest() { ::unsetenv("HF_HUB_OFFLINE"); } // the hub here is our own
    // The model runtime would note in the user's home, for its maker, which program runs it. It does so once in a
    // process, so whichever test is the first to load it must look.
    void TearDown() override { EXPECT_FALSE(std::filesystem::exists(home.path() / ".cache")); }

    std::unique_ptr<LocalEmbeddingEngine> engine(EmbeddingOptions options = {})
    {
        options.models_folder = models;
        return std::make_unique<LocalEmbeddingEngine>(
            options, net::make_http_client(), net::Endpoints {.model_hub = hub.url()}, clock);
    }
    // The hub's files of one model, made from the tiny one.
    void fill_hub(std::string const& repository, std::string const& onnx_file)
    {
        test::make_tiny_model(home.path() / "source", "car motor tea", "m");
        for (std::string name : {"tokenizer.json", "config.json", "special_tokens_map.json", "tokenizer_config.json"})
            hub.set(path_of(repository, name), {.body = read("source/m/" + name)});
        onnx = read("source/m/model.onnx");
        hub.set(path_of(repository, onnx_file), {.body = onnx, .headers = digest_line(onnx)});
    }
    static std::string path_of(std::string const& repository, std::string const& file)
    {
        return "/" + repository + "/resolve/main/" + file;
    }
    static std::string digest_line(std::string const& content)
    {
        return "X-Linked-Etag: \"" + hex_encode(crypto::sha256(bytes_of(content))) + "\"\r\n";
    }
    std::string read(std::string const& name)
    {
        return std::string(text_of(platform::read_file(home.path() / name).value().value()));
    }

    test::TemporaryHome home;
    std::filesystem::path models = home.path() / "models";
    test::HttpServer hub;
    test::StoppedClock clock;
    std::string onnx;
};

} // namespace

TEST_F(EmbeddingEngineTest, texts_that_share_words_lie_near_each_other)
{
    test::make_tiny_model(models, "car motor tea garden");
    auto const engine = this->engine();
    EXPECT_TRUE(engine->embed({}).value().empty());
    EXPECT_FALSE(engine->is_loaded());

    auto const embeddings = engine->embed({"The car has a motor.", "A car", "tea in the garden"}).value();
    ASSERT_EQ(embeddings.size(), 3u);
    EXPECT_EQ(embeddings[0].values.size(), 384u);
    float const near = cosine_similarity_i8(embeddings[0].values, embeddings[1].values);
    EXPECT_GT(near, 0.6f);
    EXPECT_LT(cosine_similarity_i8(embeddings[0].values, embeddings[2].values), 0.1f);
    EXPECT_EQ(engine->model_name(), "All-MiniLM-L6-v2");
    EXPECT_GE(engine->last_latency_us(), 1);

    // More than one group, in order; of a long text only the beginning counts.
    std::vector<std::string_view> many(17, "tea");
    many[16] = "car";
    EXPECT_EQ(engine->embed(many).value()[16], engine->embed_question(" car ").value());
    std::string const long_text = "tea " + std::string(1100, ' ') + "car";
    EXPECT_EQ(engine->embed_one(long_text).value(), engine->embed_one("tea").value());
}

TEST_F(EmbeddingEngineTest, an_idle_model_is_dropped_and_loaded_again)
{
    test::make_tiny_model(models, "car");
    auto const engine = this->engine();
    ASSERT_TRUE(engine->embed_one("car"));
    clock.ms += 179'999;
    engine->evict_if_idle();
    EXPECT_TRUE(engine->is_loaded());
    clock.ms += 1;
    engine->evict_if_idle();
    EXPECT_FALSE(engine->is_loaded());
    EXPECT_TRUE(engine->embed_one("car"));
}

TEST_F(EmbeddingEngineTest, a_missing_model_is_downloaded_while_others_go_on)
{
    fill_hub("sentence-transformers/all-MiniLM-L6-v2", "onnx/model.onnx");
    auto const engine = this->engine();
    bool told = false;
    engine->downloads().on_installed([&] { told = true; });
    EXPECT_EQ(engine->embed_one("car").error().code, ErrorCode::Busy);
    engine->downloads().wait_until_idle();
    EXPECT_TRUE(told);
    EXPECT_TRUE(engine->embed_one("car"));
}

TEST_F(EmbeddingEngineTest, nothing_that_came_broken_counts_as_a_model)
{
    std::string const repository = "sentence-transformers/all-MiniLM-L6-v2";
    fill_hub(repository, "onnx/model.onnx");
    struct Case {
        char const* file;
        test::HttpServer::Answer answer;
        std::string_view reason;
    };
    for (Case const& broken : std::vector<Case> {
             {"onnx/model.onnx", {.body = onnx, .headers = digest_line("other")}, "SHA-256 mismatch"},
             {"onnx/model.onnx", {.body = onnx, .headers = digest_line(onnx), .cut_after = 100}, "model.onnx: "},
             {"onnx/model.onnx", {.status = 503}, "HTTP 503"},
             {"tokenizer.json", {.status = 404}, "tokenizer.json: HTTP 404"},
         }) {
        hub.set(path_of(repository, broken.file), broken.answer);
        auto const client = net::make_http_client();
        HubModel const model {"m", repository, "onnx/model.onnx"};
        auto const installed = install_model(*client, hub.url(), model, models, {});
        ASSERT_FALSE(installed) << broken.reason;
        EXPECT_NE(installed.error().message.find(broken.reason), std::string::npos) << installed.error().message;
        EXPECT_FALSE(exists(models / "m") || exists(models / ".m.part"));
        fill_hub(repository, "onnx/model.onnx");
    }

    // One that never answers keeps nobody waiting, not even at the end of the program.
    hub.set(path_of(repository, "tokenizer.json"), {.silent = true});
    auto const engine = this->engine();
    EXPECT_EQ(engine->embed_one("car").error().code, ErrorCode::Busy);
    EXPECT_EQ(engine->embed_one("car").error().code, ErrorCode::Busy);
}

TEST_F(EmbeddingEngineTest, another_model_steps_in)
{
    test::make_tiny_model(models, "car", "bge-small-en-v1.5-q");
    auto engine = this->engine();
    // The hub has neither of the two that are asked for first.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(engine->embed_one("car").error().code, ErrorCode::Busy);
        engine->downloads().wait_until_idle();
    }
    ASSERT_TRUE(engine->embed_one("car"));
    EXPECT_EQ(engine->model_name(), "bge-small-en-v1.5-q");

    // One that can't be reached is asked for nothing else.
    std::filesystem::remove_all(models);
    hub.set(path_of("sentence-transformers/all-MiniLM-L6-v2", "tokenizer.json"), {.status = 503});
    engine = this->engine();
    int const requests = hub.requests();
    for (int i = 0; i < 3; ++i) {
        EXPECT_FALSE(engine->embed_one("car"));
        engine->downloads().wait_until_idle();
    }
    EXPECT_EQ(hub.requests(), requests + 1);

    engine = this->engine({.preferred = EmbeddingModelId::BgeSmallEnV15Q, .dims = 768});
    EXPECT_EQ(engine->embed_one("car").error().message.substr(0, 44), "Failed to initialize nomic-embed-text-v1.5-q");
}

TEST_F(EmbeddingEngineTest, is_set_by_the_environment)
{
    auto const set = [](char const* model, char const* dims, char const* length) {
        ::setenv("VEMBRA_EMBED_MODEL", model, 1);
        ::setenv("VEMBRA_EMBED_DIMS", dims, 1);
        ::setenv("VEMBRA_EMBED_MAX_LEN", length, 1);
        EmbeddingOptions const options = EmbeddingOptions::from_environment();
        return std::tuple(options.preferred, options.dims, options.most_tokens);
    };
    EXPECT_EQ(set(" Nomic ", "768", "9000"), std::tuple(EmbeddingModelId::NomicEmbedTextV15Q, 768u, 8192u));
    EXPECT_EQ(set("bge-small", "100", "1"), std::tuple(EmbeddingModelId::BgeSmallEnV15Q, 384u, 512u));
    EXPECT_EQ(set("gpt", "384 dims", ""), std::tuple(EmbeddingModelId::AllMiniLmL6V2, 384u, 512u));
    EXPECT_EQ(EmbeddingOptions::from_environment().models_folder, home.path() / ".local/share/Vembra/models");
}

TEST_F(EmbeddingEngineTest, offline_means_that_nothing_is_asked_for)
{
    ::setenv("HF_HUB_OFFLINE", " TRUE ", 1);
    EXPECT_TRUE(engine()->embed_one("car").error().message.starts_with("HF_HUB_OFFLINE is enabled and no cached"));
    EXPECT_EQ(hub.requests(), 0);
}

// Not in a home of its own, because the model lies in the user's cache.
TEST(TrialModel, finds_meaning_without_a_common_word)
{
    LocalEmbeddingEngine engine({.models_folder = test::trial_models()}, nullptr);
    std::vector<std::string_view> const texts = {
        "The vehicle's battery was dead, so the engine didn't turn over in the cold.",
        "The committee approved the budget for the next school year.",
        "Water the tomatoes in the evening and keep the soil moist.",
        "She plays the violin in an orchestra.",
        "The meeting will begin at nine and would not take long.",
    };
    auto const passages = engine.embed(texts).value();
    auto const question = engine.embed_question("the car would not start").value();
    std::vector<float> scores;
    for (Int8Embedding const& passage : passages)
        scores.push_back(cosine_similarity_i8(question.values, passage.values));
    EXPECT_EQ(std::ranges::max_element(scores) - scores.begin(), 0) << testing::PrintToString(scores);
}
