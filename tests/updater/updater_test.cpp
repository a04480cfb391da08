#include "updater/updater.h"

#include "crypto/hash.h"
#include "platform/files.h"
#include "support/redirected_client.h"
#include "support/temporary_home.h"
#include "updater/delta.h"
#include "updater/update_signature.h"

#include <array>
#include <gtest/gtest.h>
#include <sodium.h>
#include <zstd.h>

namespace vembra::updater {

// The maker, who signs what it publishes.
struct Maker {
    std::array<uint8_t, crypto_sign_PUBLICKEYBYTES> public_key;
    std::array<uint8_t, crypto_sign_SECRETKEYBYTES> secret_key;

    Maker() { crypto_sign_keypair(public_key.data(), secret_key.data()); }
    Bytes sign(std::string_view file) const
    {
        Bytes signature(crypto_sign_BYTES);
        crypto_sign_detached(signature.data(), nullptr, bytes_of(file).data(), file.size(), secret_key.data());
        return signature;
    }
};

static std::string base64(ByteView bytes)
{
    std::string text(sodium_base64_ENCODED_LEN(bytes.size(), sodium_base64_VARIANT_ORIGINAL), '\0');
    sodium_bin2base64(text.data(), text.size(), bytes.data(), bytes.size(), sodium_base64_VARIANT_ORIGINAL);
    text.pop_back();
    return text;
}

static std::string digest_of(std::string_view file)
{
    return hex_encode(crypto::sha256(bytes_of(file)));
}

struct Patch {
    std::string magic = "VZBD1";
    uint64_t target = 0;
    uint64_t prefix = 0;
    uint64_t literal_length = 0;
    uint64_t suffix_begin = 0;
    uint64_t suffix = 0;
    std::string literals;

    std::string packed() const
    {
        std::string patch = magic;
        for (uint64_t number : {target, prefix, literal_length, suffix_begin, suffix}) {
            for (int byte = 0; byte < 8; ++byte, number >>= 8)
                patch += char(number);
        }
        patch += literals;
        std::string packed(ZSTD_compressBound(patch.size()), '\0');
        packed.resize(ZSTD_compress(packed.data(), packed.size(), patch.data(), patch.size(), 3));
        return packed;
    }
};

constexpr std::string_view OLD_PROGRAM = "program one says hello to you";
constexpr std::string_view NEW_PROGRAM = "program two says hello to you";
static Patch const PATCH {.target = NEW_PROGRAM.size(),
    .prefix = 8,
    .literal_length = 3,
    .suffix_begin = 11,
    .suffix = OLD_PROGRAM.size() - 11,
    .literals = "two"};

class Updates : public testing::Test {
protected:
    Updates() { (void)platform::replace_file(installation.program, bytes_of(OLD_PROGRAM)); }

    // Offers a patch and the whole program.
    std::string manifest(std::string_view patch, std::string_view whole) const
    {
        return R"({"version": "0.2.0 beta/1", "url": "https://get.maker.example/whole", "signature": ")"
            + hex_encode(maker.sign(whole)) + R"(", "sha256_hex": ")" + digest_of(NEW_PROGRAM)
            + R"(", "deltaUrl": "https://get.maker.example/patch", "deltaSignature": ")" + hex_encode(maker.sign(patch))
            + R"(", "deltaSha256Hex": ")" + digest_of(patch) + "\"}";
    }
    Result<std::string> update()
    {
        auto const offer = TRY(check_delta_update(client, source, installation));
        auto const staged = TRY(apply_delta_update(client, source, installation, offer));
        return std::string(text_of(*TRY(platform::read_file(staged))));
    }

    Maker const maker;
    test::HttpServer server;
    test::RedirectedClient client {server};
    test::TemporaryHome const home;
    UpdateSource const source {"maker.example", hex_encode(maker.public_key), "https://portal.maker.example"};
    Installation const installation {home.path() / "vembra", home.path() / "data"};
};

TEST_F(Updates, go_from_the_question_to_the_newer_program)
{
    std::string const patch = PATCH.packed();
    server.set("/updates/standard/linux/x86_64/0.1.0", {.body = manifest(patch, NEW_PROGRAM)});
    server.set("/patch", {.body = patch});
    EXPECT_EQ(update(), NEW_PROGRAM);
    EXPECT_NE(server.last_request().find("X-Vembra-Delta-Capable: zstd-bsdiff-v1"), std::string::npos);
    EXPECT_TRUE(std::filesystem::exists(installation.data_folder / "updates/vembra-update-0.2.0_beta_1.staged"));

    server.set("/updates/standard/linux/x86_64/0.1.0", {.status = 204});
    EXPECT_FALSE(check_delta_update(client, source, installation)->update_available);
}

TEST_F(Updates, take_the_whole_program_when_the_patch_does_not_fit)
{
    auto const with = [](auto change) {
        Patch patch = PATCH;
        change(patch);
        return patch.packed();
    };
    for (std::string const& patch : {
             with([](Patch& p) { p.magic = "VZBD2"; }),
             with([](Patch& p) { p.target += 1; }),
             with([](Patch& p) { p.target = UINT64_MAX; }),
             with([](Patch& p) { p.prefix = OLD_PROGRAM.size() + 1; }),
             with([](Patch& p) { p.suffix_begin = UINT64_MAX - 3; }),
             with([](Patch& p) { p.literal_length = 4; }),
             with([](Patch& p) { p.literals = "six"; }), // made for another program than this one
             std::string("no zstd at all"),
         }) {
        server.set("/updates/standard/linux/x86_64/0.1.0", {.body = manifest(patch, NEW_PROGRAM)});
        server.set("/patch", {.body = patch});
        server.set("/whole", {.body = std::string(NEW_PROGRAM)});
        int const before = server.requests();
        EXPECT_EQ(update(), NEW_PROGRAM);
        EXPECT_EQ(server.requests() - before, 3);
    }
}

TEST_F(Updates, nobody_but_the_maker_can_offer)
{
    std::string const forged = "program evil says hello to you";
    server.set("/updates/standard/linux/x86_64/0.1.0", {.body = manifest("", NEW_PROGRAM)});
    server.set("/patch", {.status = 404});
    server.set("/whole", {.body = forged});
    EXPECT_EQ(update().error().message,
        "Update SHA-256 mismatch: expected " + digest_of(NEW_PROGRAM) + ", got " + digest_of(forged));

    DeltaUpdateCheckResult offer {.update_available = true,
        .fallback_full_url = "https://get.maker.example/whole",
        .fallback_full_signature = hex_encode(Maker().sign(forged))};
    auto const refusal = [&] { return apply_delta_update(client, source, installation, offer).error().message; };
    EXPECT_EQ(refusal(), "Update cryptographic signature verification failed");
    offer.fallback_full_signature.reset();
    EXPECT_EQ(refusal(), "Missing cryptographic update signature");

    server.set("/whole", {.status = 302, .headers = "Location: " + server.url("/patch") + "\r\n"});
    EXPECT_EQ(refusal(), "Full update fallback HTTP 302 Found");

    int const before = server.requests();
    for (std::string_view const elsewhere : {"http://get.maker.example/whole", "https://notmaker.example/whole",
             "https://maker.example.evil.example/whole", "https://maker.example@evil.example/whole"}) {
        offer.fallback_full_url = elsewhere;
        EXPECT_TRUE(refusal().starts_with("Untrusted update endpoint URL host")) << elsewhere;
        EXPECT_FALSE(check_delta_update(client, source, installation, std::string(elsewhere)));
    }
    EXPECT_EQ(server.requests(), before);

    offer.fallback_full_url = "https://get.maker.example/whole";
    EXPECT_EQ(apply_delta_update(client, source, installation, offer, hex_encode(Maker().public_key)).error().message,
        "The update key isn't the maker's");
    EXPECT_FALSE(std::filesystem::exists(installation.data_folder / "updates/vembra-update-next.staged"));
}

TEST_F(Updates, an_installation_keeps_its_name)
{
    std::string const made = read_or_create_install_id(installation.data_folder);
    EXPECT_EQ(read_or_create_install_id(installation.data_folder), made);
    auto const after = [&](std::string_view stored) {
        (void)platform::replace_file(installation.data_folder / "install_id", bytes_of(stored));
        return read_or_create_install_id(installation.data_folder);
    };
    EXPECT_EQ(after("{" + made + "}\n"), "{" + made + "}");
    EXPECT_EQ(after("hello").size(), made.size());
}

TEST(UpdateSignature, is_read_in_every_form_that_release_tools_write)
{
    Maker const maker;
    std::string const file = "the program";
    auto const with_head = [](ByteView bytes) {
        Bytes result {'E', 'd', 1, 2, 3, 4, 5, 6, 7, 8};
        result.insert(result.end(), bytes.begin(), bytes.end());
        return base64(result);
    };
    std::string const key = with_head(maker.public_key);
    std::string const key_file = "untrusted comment: a key\r\n" + key + "\r\n";
    std::string const signature = with_head(maker.sign(file));
    std::string const signature_file = "untrusted comment: x\n" + signature + "\ntrusted comment: altered\nAAAA\n";
    for (std::string const& public_key :
        {hex_encode(maker.public_key), key, key_file, base64(bytes_of(key_file)), " " + key + "\n"}) {
        for (std::string const& signed_by : {hex_encode(maker.sign(file)), base64(maker.sign(file)), signature,
                 signature_file, base64(bytes_of(signature_file))}) {
            auto const verified = verify_update_artifact(bytes_of(file), {}, signed_by, public_key);
            EXPECT_TRUE(verified) << public_key << '\n' << signed_by << '\n' << verified.error().message;
            EXPECT_FALSE(verify_update_artifact(bytes_of("another"), {}, signed_by, public_key));
        }
    }
    for (auto const& [wrong_key, message] : std::initializer_list<std::pair<std::string, std::string>> {
             {hex_encode(Bytes(33)), "Invalid Ed25519 public key hex length"},
             {"not a key", "Invalid update Ed25519 public key format"},
             {"comment\n", "Invalid update Ed25519 public key format"},
             {"comment\n\nmore", "Malformed Minisign public key block"},
             {"comment\nAAAA", "Unexpected Minisign public key decoded length 3"},
         })
        EXPECT_EQ(parse_update_public_key(wrong_key).error().message, message);
}

} // namespace vembra::updater
