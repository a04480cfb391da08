#include "base/hex.h"
#include "crypto/hash.h"
#include "llm/local/model_download.h"
#include "llm/local/model_files.h"
#include "llm/local/recommendation.h"
#include "llm/local/runner.h"
#include "platform/files.h"
#include "records/record.h"
#include "support/program.h"
#include "support/redirected_client.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <sodium.h>

using namespace vembra;
using namespace vembra::llm;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {
struct ModelFilesTest : testing::Test {
    test::TemporaryStorage storage;
    test::HttpServer server;
    test::RedirectedClient client {server};
    net::Endpoints endpoints {.model_hub = "https://hub.test",
        .runner_releases = "https://releases.test",
        .runner_hosts = {"releases.test"},
        .account_portal = "https://vembra.test"};
    ModelCatalogue catalogue;
};
std::string digest_of(std::string_view content)
{
    return hex_encode(crypto::sha256(bytes_of(content)));
}
} // namespace

TEST_F(ModelFilesTest, a_model_gets_its_name_only_when_it_is_the_right_one)
{
    std::string const model(3'000'000, 'm');
    std::string const url = "https://hub.test/tiny/resolve/main/tiny.gguf";
    server.set("/tiny/resolve/main/tiny.gguf", {.body = model});
    auto const download = [&](std::string digest, OnProgress const& on_progress = {}) {
        return download_gguf_model_file(client, endpoints, catalogue, {url, "tiny.gguf", digest}, on_progress);
    };
    EXPECT_THAT(download("abc").error().message, HasSubstr("expected 64-hex SHA-256 digest is required"));
    EXPECT_EQ(server.requests(), 0);
    EXPECT_THAT(download(digest_of("other")).error().message, HasSubstr("verification failed"));
    server.set("/tiny/resolve/main/tiny.gguf", {.body = model, .cut_after = 1'000'000});
    EXPECT_FALSE(download(digest_of(model)));
    EXPECT_TRUE(list_local_gguf_models().empty());

    server.set("/tiny/resolve/main/tiny.gguf", {.body = model});
    std::vector<GgufDownloadProgress> reports;
    std::string second;
    std::string const path = download(digest_of(model), [&](GgufDownloadProgress const& progress) {
        reports.push_back(progress);
        if (second.empty())
            second = download(digest_of(model)).error().message;
    }).value();
    EXPECT_EQ(second, "'tiny.gguf' is being downloaded already");
    EXPECT_EQ(fs::file_size(path), model.size());
    EXPECT_LE(reports.size(), 101);
    EXPECT_EQ(reports.back().percentage, 100);
    EXPECT_EQ(reports.back().total_bytes, model.size());
    for (fs::directory_entry const& file : fs::directory_iterator(models_dir()))
        EXPECT_THAT(file.path().filename().string(), testing::AnyOf("tiny.gguf", ".tiny.gguf.lock"));
}

TEST_F(ModelFilesTest, a_digest_that_is_not_built_in_is_the_one_that_the_hub_names)
{
    std::string const model(300'000, 'm');
    std::string const path = "/HuggingFaceTB/SmolLM2-1.7B-Instruct-GGUF/resolve/main/smollm2-1.7b-instruct-q4_k_m.gguf";
    GgufDownload const download {endpoints.model_hub + path, "SmolLM2-1.7B-Instruct-Q4_K_M.gguf", {}};
    auto const load = [&] { return download_gguf_model_file(client, endpoints, catalogue, download); };

    server.set(path, {.body = model});
    EXPECT_THAT(load().error().message, HasSubstr("expected 64-hex SHA-256 digest is required"));
    server.set(path, {.body = model, .headers = "X-Linked-Etag: \"" + digest_of("other") + "\"\r\n"});
    EXPECT_THAT(load().error().message, HasSubstr("verification failed"));
    server.set(path, {.body = model, .headers = "X-Linked-Etag: \"" + digest_of(model) + "\"\r\n"});
    auto const loaded = load();
    ASSERT_TRUE(loaded) << loaded.error().message;
    EXPECT_EQ(fs::file_size(*loaded), model.size());
}

TEST_F(ModelFilesTest, the_digest_of_the_model_server_is_told_by_its_release)
{
    endpoints.runner_listing = "https://listing.test/repos";
    auto const locate = [&] { return locate_llama_server(client, endpoints, storage->protector()).error().message; };
    RunnerRelease const release = pinned_runner_archive(endpoints);
    server.set(net::parse_url(release.url)->path, {.body = "no archive"});
    EXPECT_THAT(locate(), HasSubstr("checksum is required"));
    server.set(net::parse_url(release.listing)->path,
        {.body = fmt::format(R"({{"assets": [{{"name": "other"}}, {{"name": "{}", "digest": "sha256:{}"}}]}})",
             fs::path(release.url).filename().string(), digest_of("no archive"))});
    EXPECT_THAT(locate(), HasSubstr("can't be unpacked"));
}

TEST_F(ModelFilesTest, models_come_from_the_hub_or_the_mirror_only)
{
    ::setenv("VEMBRA_GGUF_MIRROR_PREFIX", "https://mirror.corp/models", 1);
    for (char const* url : {"https://hub.test/a", " https://hub.test/a ", "https://mirror.corp/models/a"})
        EXPECT_TRUE(validate_gguf_download_url(url, endpoints)) << url;
    for (char const* url : {"", "http://hub.test/a", "https://hub.test.evil/a", "https://user@hub.test/a",
             "https://mirror.corp.evil/models/a", "https://mirror.corp/models2/a", "https://mirror.corp:8443/models/a"})
        EXPECT_FALSE(validate_gguf_download_url(url, endpoints)) << url;
}

TEST_F(ModelFilesTest, only_the_server_that_was_installed_is_started)
{
    fs::path const folder = runner_dir();
    auto const pack = [&](std::string const& content) {
        fs::path const release = storage.home() / "release";
        test::output_of(fmt::format("mkdir -p {0}/build/bin && cd {0}/build/bin && printf '{1}' > llama-server && "
                                    "printf lib > libllama.so.0.1 && ln -sf libllama.so.0.1 libllama.so && "
                                    "printf no > README.md && tar -czf {0}/r.tar.gz -C {0} build",
            release.string(), content));
        return release / "r.tar.gz";
    };
    platform::SecretProtector& protector = storage->protector();
    fs::path const program = install_runner(protector, pack("one"), folder).value();
    EXPECT_TRUE(verify_runner_before_spawn(protector, program));
    EXPECT_EQ(find_llama_server_binary(), program);
    EXPECT_TRUE(fs::exists(folder / "libllama.so"));
    EXPECT_FALSE(fs::exists(folder / "README.md"));

    // A release that broke off leaves the old one in force.
    fs::path const broken = pack("two");
    fs::resize_file(broken, fs::file_size(broken) - 30);
    EXPECT_FALSE(install_runner(protector, broken, folder));
    EXPECT_TRUE(verify_runner_before_spawn(protector, program));

    std::ofstream(folder / "libextra.so") << "x";
    EXPECT_THAT(verify_runner_before_spawn(protector, program).error().message, HasSubstr("unsealed shared library"));
    fs::remove(folder / "libextra.so");
    std::ofstream(folder / "libllama.so.0.1") << "x";
    EXPECT_THAT(verify_runner_before_spawn(protector, program).error().message, HasSubstr("SHA-256 mismatch"));
    ASSERT_TRUE(install_runner(protector, pack("two"), folder));
    EXPECT_TRUE(verify_runner_before_spawn(protector, program));
    std::ofstream(program) << "three";
    EXPECT_FALSE(verify_runner_before_spawn(protector, program));
    fs::remove(folder / ".llama_runner_manifest.seal");
    EXPECT_THAT(verify_runner_before_spawn(protector, program).error().message, HasSubstr("manifest"));
}

TEST_F(ModelFilesTest, a_server_is_downloaded_from_its_place_and_with_its_digest_only)
{
    auto const download = [&](RunnerRelease const& release) {
        auto const path = download_runner_archive(client, endpoints, storage->protector(), runner_dir(), release);
        return path ? path->string() : path.error().message;
    };
    std::string const digest = digest_of("no archive");
    EXPECT_THAT(download({"http://releases.test/r.tar.gz", digest}), HasSubstr("must use HTTPS"));
    EXPECT_THAT(download({"https://evil.test/r.tar.gz", digest}), HasSubstr("not on the pinned"));
    EXPECT_THAT(download({"https://releases.test/r.tar.gz", ""}), HasSubstr("checksum is required"));
    EXPECT_EQ(server.requests(), 0);
    server.set("/r.tar.gz", {.body = "no archive"});
    EXPECT_THAT(download({"https://releases.test/r.tar.gz", digest_of("other")}), HasSubstr("checksum mismatch"));
    EXPECT_THAT(download({"https://releases.test/r.tar.gz", digest}), HasSubstr("can't be unpacked"));
    EXPECT_FALSE(find_llama_server_binary());
}

TEST_F(ModelFilesTest, the_catalogue_is_taken_from_its_maker_only)
{
    unsigned char public_key[crypto_sign_PUBLICKEYBYTES], secret_key[crypto_sign_SECRETKEYBYTES];
    crypto_sign_keypair(public_key, secret_key);
    ModelCatalogue signed_catalogue({"broken", hex_encode(public_key)});
    std::string const digest(64, 'A');
    SyncedModelCatalogEntry const model {
        "gemma-3-4b-it", "gguf", "g.gguf", "https://hub.test/new", " " + digest, 9, 8, true};
    SyncedModelCatalogEntry const retired {"old", "gguf", "", "", "", 0, 0, false};
    auto const publish = [&](int64_t issued_at, std::string const& signed_text) {
        unsigned char signature[crypto_sign_BYTES];
        crypto_sign_detached(signature, nullptr, bytes_of(signed_text).data(), signed_text.size(), secret_key);
        SignedModelCatalogResponse const response {1, issued_at, {retired, model}, hex_encode(signature)};
        server.set("/api/models/catalog", {.body = records::serialize(response)});
        auto const count = signed_catalogue.refresh(*storage, client, endpoints);
        return count ? std::to_string(*count) : count.error().message;
    };
    auto const text_of_issue = [&](int issued_at) {
        return fmt::format(R"({{"issued_at":{},"models":[)"
                           R"({{"active":true,"bytes":9,"downloadUrl":"https://hub.test/new","filename":"g.gguf",)"
                           R"("kind":"gguf","minRamGb":8,"modelId":"gemma-3-4b-it","sha256Hex":" {}"}},)"
                           R"({{"active":false,"bytes":0,"downloadUrl":"","filename":"","kind":"gguf","minRamGb":0,)"
                           R"("modelId":"old","sha256Hex":""}}],"v":1}})",
            issued_at, digest);
    };
    EXPECT_EQ(publish(5, "something else"), "Model catalog Ed25519 signature verification failed");
    EXPECT_EQ(publish(5, text_of_issue(5)), "1");
    EXPECT_EQ(publish(4, text_of_issue(4)), "Model catalog rollback rejected: issued_at 4 < cached 5");
    EXPECT_FALSE(signed_catalogue.find("old"));

    GgufCatalogEntry const preset = builtin_model_presets(endpoints, signed_catalogue)[2];
    EXPECT_EQ(preset.download_url, "https://hub.test/new");
    EXPECT_EQ(preset.sha256, std::string(64, 'a'));
    EXPECT_EQ(preset.license_name, "Gemma Terms of Use");
    ModelCatalogue restarted({hex_encode(public_key)});
    ::setenv("VEMBRA_OFFLINE_VPC_MODE", "1", 1);
    EXPECT_EQ(restarted.refresh(*storage, client, endpoints).value(), 1);
    EXPECT_EQ(server.requests(), 3);
}

TEST(LlamaSizing, fits_the_machine)
{
    test::TemporaryHome const home;
    uint64_t const model = 2464ull << 20;
    struct Case {
        uint64_t ram;
        std::optional<uint64_t> vram;
        bool has_gpu;
        char const* layers;
        size_t context;
        uint64_t batch;
    };
    for (Case const& c : {Case {8192, {}, false, "0", 4096, 512}, Case {12288, {}, false, "0", 8192, 512},
             Case {16384, {}, false, "0", 16384, 512}, Case {16384, {}, true, "auto", 16384, 512},
             Case {16384, 4096, true, "27", 8192, 512}, Case {16384, 1500, true, "0", 16384, 512},
             Case {16384, 6144, true, "auto", 16384, 1024}, Case {16384, 12000, true, "auto", 32768, 2048}}) {
        SystemHardwareProfile const machine {
            .total_ram_mb = c.ram, .cpu_cores = 8, .vram_mb = c.vram, .has_gpu_acceleration = c.has_gpu};
        LlamaSizing const sizing = size_llama_server(machine, model);
        EXPECT_EQ(sizing.gpu_layers, c.layers);
        EXPECT_EQ(sizing.context_size, c.context);
        EXPECT_EQ(sizing.batch, c.batch);
        EXPECT_EQ(sizing.flash_attention, sizing.gpu_layers != "0");
        EXPECT_EQ(size_for_cpu(machine).gpu_layers, "0");
    }
    std::vector<platform::GraphicsCard> const cards = {{0x8086, "Intel(R) UHD Graphics", 9000},
        {0x1002, "AMD Radeon RX 7900 XTX", 1000}, {0x10de, "llvmpipe", 99000},
        {0x1002, "AMD Radeon(TM) Graphics", 9999}};
    EXPECT_EQ(best_gpu(cards), &cards[1]);
}

TEST(ModelRecommendation, is_the_best_of_those_that_fit)
{
    test::TemporaryHome const home;
    SystemHardwareProfile machine {
        .total_ram_mb = 16384, .available_ram_mb = 7000, .cpu_cores = 8, .free_disk_mb = 50'000};
    auto const presets = builtin_model_presets({}, ModelCatalogue());
    auto const models = recommend_offline_models(presets, machine, {});
    ASSERT_EQ(models.size(), 11); // the largest doesn't fit
    EXPECT_EQ(models[0].model_id, "qwen3-4b-instruct");
    EXPECT_EQ(models[0].fit_score, 96);
    EXPECT_EQ(models[0].estimated_tokens_per_sec, 16);
    EXPECT_EQ(models[0].recommendation_reason,
        "Best overall fit for general daily workflows on your 16384 MB RAM system (in CPU-tuned mode).");
    EXPECT_EQ(models[0].compatibility_note, "Optimal RAM (16384 MB >= 8192 MB recommended) • CPU mode");
    EXPECT_FALSE(models[1].is_recommended);
    EXPECT_EQ(recommend_offline_models(presets, machine, {.primary_use_case = ModelUseCase::Coding})[0].model_id,
        "qwen2.5-coder-3b-instruct");
    machine.free_disk_mb = 0;
    EXPECT_TRUE(recommend_offline_models(presets, machine, {}).empty());
}
