#include "speech/models.h"

#include "crypto/hash.h"
#include "platform/files.h"
#include "support/http_server.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::speech;

namespace {
std::string digest_header(std::string const& content)
{
    return "X-Linked-Etag: \"" + hex_encode(crypto::sha256(bytes_of(content))) + "\"\r\n";
}

// A hub whose files hold their own addresses.
struct Hub {
    test::TemporaryHome home;
    test::HttpServer server;
    std::shared_ptr<net::HttpClient> client = net::make_http_client();
    SpeechModels models {home.path(), server.url()};

    Hub()
    {
        for (SpeechModelEntry const& entry : models.catalog()) {
            std::string const path = entry.download_url.substr(server.url().size());
            server.set(path, {.body = path, .headers = digest_header(path)});
        }
        for (char const* const words : {"/onnx-community/moonshine-base-ONNX/resolve/main/tokenizer.json",
                 "/onnx-community/whisper-small/resolve/main/tokenizer.json"})
            server.set(words, {.body = "{}"});
    }
    std::vector<std::string> installed() const
    {
        std::vector<std::string> names;
        for (SpeechModel const& model : models.list()) {
            if (model.is_installed)
                names.push_back(model.id);
        }
        return names;
    }
    bool has(char const* file) const { return std::filesystem::exists(models.folder() / file); }
};
using Names = std::vector<std::string>;
} // namespace

TEST(SpeechModels, arrives_whole_and_leaves_what_others_need)
{
    Hub hub;
    EXPECT_EQ(hub.installed(), Names {});
    uint64_t done = 0;
    auto const installed = hub.models.install(*hub.client, "moonshine_v2", [&](uint64_t bytes, uint64_t total) {
        EXPECT_LE(bytes, total);
        done = bytes;
    });
    ASSERT_TRUE(installed) << installed.error().message;
    EXPECT_GT(done, 0);
    EXPECT_EQ(hub.installed(), Names {"moonshine_v2"});
    std::ofstream(hub.models.folder() / "whisper_tokenizer.json.part.1") << "of a program that was killed";
    ASSERT_TRUE(hub.models.install(*hub.client, "whisper_cpp"));
    EXPECT_FALSE(hub.has("whisper_tokenizer.json.part.1"));

    ASSERT_TRUE(hub.models.remove("moonshine_v2"));
    EXPECT_EQ(hub.installed(), Names {"whisper_cpp"});
    EXPECT_TRUE(hub.has("silero_vad.onnx"));
    ASSERT_TRUE(hub.models.remove("whisper_cpp"));
    EXPECT_TRUE(std::filesystem::is_empty(hub.models.folder()) || !hub.has("silero_vad.onnx"));
    EXPECT_EQ(hub.models.remove("other").error().code, ErrorCode::NotFound);
}

TEST(SpeechModels, are_used_only_as_they_were_published)
{
    Hub hub;
    std::string const decoder = "/onnx-community/moonshine-base-ONNX/resolve/main/onnx/decoder_model_merged_int8.onnx";
    for (std::string const& headers : {digest_header("another file"), std::string()}) {
        hub.server.set(decoder, {.body = decoder, .headers = headers});
        EXPECT_FALSE(hub.models.install(*hub.client, "moonshine_v2"));
        EXPECT_FALSE(hub.has("moonshine_v2_decoder_int8.onnx"));
    }
    hub.server.set(decoder, {.body = decoder, .headers = digest_header(decoder)});
    ASSERT_TRUE(hub.models.install(*hub.client, "moonshine_v2"));
    auto const file = hub.models.verified("moonshine-v2-base-decoder");
    ASSERT_TRUE(file) << file.error().message;
    std::ofstream(*file, std::ios::app) << "changed";
    EXPECT_EQ(hub.models.verified("moonshine-v2-base-decoder").error().code, ErrorCode::Unreadable);
}

TEST(SpeechModels, come_from_where_the_signed_catalogue_says)
{
    SpeechModels const models("/models", "https://hub", [](std::string_view id) {
        return id == "silero-vad-v5" ? std::optional(SpeechModels::Published {"https://newer", "00"}) : std::nullopt;
    });
    auto const entries = models.catalog();
    ASSERT_EQ(entries.size(), 8);
    EXPECT_EQ(entries[0].download_url, "https://newer");
    EXPECT_EQ(entries[0].sha256, "00");
    EXPECT_EQ(
        entries[1].download_url, "https://hub/onnx-community/moonshine-base-ONNX/resolve/main/onnx/encoder_model.onnx");
}
