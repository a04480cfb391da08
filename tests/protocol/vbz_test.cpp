#include "protocol/vbz.h"

#include "records/record.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::protocol;

TEST(VbzArchive, holds_a_payload_that_only_its_key_opens)
{
    SecretBytes const key = SecretBytes::random(32);
    records::VbzPayload const payload {.vault_id = "personal",
        .origin_device_id = "dev_1",
        .dictionary = {""},
        .chat_threads = {{.id = "t1", .title = "Ferries to Zanzibar"}},
        .created_at_ms = 7};
    auto const first = vbz::encode_bundle(payload, key, 7);
    ASSERT_TRUE(first) << first.error().message;
    EXPECT_EQ(text_of(first->archive).find("Zanzibar"), std::string_view::npos);
    auto const second = vbz::encode_bundle(payload, key, 7);
    EXPECT_NE(first->archive, second->archive);
    EXPECT_EQ(first->payload_blake3, second->payload_blake3);
    auto const decoded = vbz::decode_bundle(first->archive, key);
    ASSERT_TRUE(decoded) << decoded.error().message;
    EXPECT_EQ(records::serialize(*decoded), records::serialize(payload));
    EXPECT_FALSE(vbz::decode_bundle(first->archive, SecretBytes::random(32)));

    struct Case {
        size_t at;
        uint8_t value;
        std::string error;
    };
    std::string const sealed = "Decryption failed or invalid DEK authentication tag";
    for (Case const& damage : std::vector<Case> {
             {0, 'X', "Invalid VBZ magic header"},
             {4, 2, "Unsupported VBZ version: 2"},
             {6, 1, "Unencrypted .vbz bundles are rejected when encryption is required"},
             {6, 7, sealed},
             {11, 5, "exceeds safe limit of 67108864 bytes"},
             {8, 1, sealed},
             {20, 0, sealed},
             {40, 0, sealed},
             {first->archive.size() - 1, 0, sealed},
         }) {
        Bytes archive = first->archive;
        archive[damage.at] = archive[damage.at] == damage.value ? damage.value + 1 : damage.value;
        auto const refused = vbz::decode_bundle(archive, key);
        ASSERT_FALSE(refused) << damage.at;
        EXPECT_THAT(refused.error().message, testing::HasSubstr(damage.error)) << damage.at;
    }
    EXPECT_EQ(vbz::decode_bundle(ByteView(first->archive).first(59), key).error().message,
        "Payload too short to contain valid VBZ header");
}
