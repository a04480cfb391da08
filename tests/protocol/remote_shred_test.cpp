#include "crypto/signature.h"
#include "protocol/control_plane.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::protocol;

static crypto::SigningKey key_of(uint8_t byte)
{
    return crypto::SigningKey::from_seed(Bytes(32, byte)).value();
}

TEST(RemoteShred, TheSignedTextOfEachModeAndScope)
{
    RemoteShredCommand command {.command_id = "c/1", .tenant_id = "acme", .target_user_id = "é", .issued_at_unix = -3};
    EXPECT_EQ(command.signed_text(),
        R"({"command_id":"c/1","issued_at_unix":-3,"mode":"ImmediateShred","reason":"","scope":"AllOrgAndSpaces",)"
        R"("target_device_id":null,"target_user_id":"é","tenant_id":"acme"})");

    command.mode = {.kind = ShredMode::Kind::LegalHoldQuiesceAndShred,
        .worm_upload_presigned_url = "https://a/b",
        .flush_timeout_secs = 9};
    command.scope.spaces = {"s1", "s2"};
    command.target_device_id = "d";
    EXPECT_EQ(command.signed_text(),
        R"({"command_id":"c/1","issued_at_unix":-3,"mode":{"LegalHoldQuiesceAndShred":{"flush_timeout_secs":9,)"
        R"("worm_upload_presigned_url":"https://a/b"}},"reason":"","scope":{"Spaces":["s1","s2"]},)"
        R"("target_device_id":"d","target_user_id":"é","tenant_id":"acme"})");
    // On its way the members come in the order in which they are declared, and it reads back as it was.
    std::string const sent = records::serialize(command);
    EXPECT_NE(sent.find(R"({"worm_upload_presigned_url":"https://a/b","flush_timeout_secs":9})"), std::string::npos);
    EXPECT_EQ(records::deserialize<RemoteShredCommand>(sent).value().signed_text(), command.signed_text());
}

TEST(RemoteShred, OnlyTheAuthoritysOwnWordsCount)
{
    crypto::SigningKey const authority = key_of(1);
    RemoteShredCommand command {.command_id = "1", .tenant_id = "acme", .target_user_id = "u"};
    command.ed25519_sig_hex = hex_encode(authority.sign(bytes_of(command.signed_text())));
    std::string const key = hex_encode(authority.public_key());
    EXPECT_TRUE(command.verify(key));
    EXPECT_EQ(command.verify("zz").error().message, "Invalid verifying key hex");
    EXPECT_EQ(command.verify("01" + std::string(62, '0')).error().message, "Weak Ed25519 public key rejected");
    EXPECT_FALSE(command.verify(hex_encode(key_of(2).public_key())));
    command.target_device_id = "another";
    EXPECT_EQ(command.verify(key).error().message, "RemoteShredCommand signature verification failed");
}

TEST(RemoteShred, WhatIsNoOrderIsRefused)
{
    std::string const whole = records::serialize(RemoteShredCommand {});
    for (auto const& [from, to] : std::vector<std::pair<std::string, std::string>> {
             {R"("ImmediateShred")", R"("Immediate")"}, {R"("ImmediateShred")", R"({"ImmediateShred":{}})"},
             {R"("ImmediateShred")", "{}"}, {R"("ImmediateShred")", R"({"EmergencyOverrideSkipFlush":{}})"},
             {R"("AllOrgAndSpaces")", R"({"Spaces":[],"Other":[]})"}, {R"("AllOrgAndSpaces")", "null"}}) {
        std::string altered = whole;
        altered.replace(altered.find(from), from.size(), to);
        EXPECT_FALSE(records::deserialize<RemoteShredCommand>(altered)) << altered;
    }
}

TEST(ControlPlaneMessages, WhatMayBeMissingAndWhatMayNot)
{
    auto const bare = records::deserialize<DeviceEnrollResponse>(R"({"tenantId":"a","registeredDeviceUuid":"b"})");
    ASSERT_TRUE(bare);
    EXPECT_TRUE(bare->space_leases.empty() && !bare->org_lease && !bare->policy_envelope && !bare->api_token);
    EXPECT_FALSE(records::deserialize<DeviceEnrollResponse>(
        R"({"tenantId":"a","registeredDeviceUuid":"b","spaceLeases":null})"));
    EXPECT_FALSE(records::deserialize<HpkeWrappedSpaceDekLease>(
        R"({"spaceId":"s","keyEpoch":4294967296,"hpkeCiphertextB64":"","expiresAtUnix":1})"));
    EXPECT_FALSE(records::deserialize<SpaceMemberDto>(
        R"({"spaceId":"s","memberId":"m","email":"e","displayName":"d","role":"Admin"})"));

    std::string const request = records::serialize(DeviceEnrollRequest {});
    EXPECT_EQ(request.find("challengeNonce"), std::string::npos);
    EXPECT_NE(request.find(R"("tpmEkFingerprint":null)"), std::string::npos);
    EXPECT_NE(records::serialize(MeshIndexEntryDto {}).find(R"("embeddingF32":null)"), std::string::npos);
}
