#include "enterprise/control_plane.h"
#include "storage/program/settings.h"
#include "storage/vaults/protected_settings.h"
#include "support/control_plane_server.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;

TEST(ControlPlane, WhichAddressesMayBeAsked)
{
    struct Case {
        std::string_view address;
        std::string_view message; // of the refusal
    };
    for (Case const& each : std::vector<Case> {
             {" https://plane.example//", ""},
             {"http://LOCALHOST:99", ""},
             {"http://127.0.0.1", ""},
             {"https://172.32.0.1", ""},
             {"http://plane.example", "Unsupported control plane URL scheme 'http'"},
             {"http://127.0.0.2", "Unsupported control plane URL scheme 'http'"},
             {"https://127.0.0.1", "Blocked private/SSRF IP"},
             {"https://[::ffff:192.168.1.1]", "Blocked private/SSRF IP"},
             {"https://user:word@plane.example", "Invalid control plane URL"},
             {"plane.example", "Invalid control plane URL"},
         }) {
        auto const result = validate_control_plane_url(each.address);
        EXPECT_EQ(result.has_value(), each.message.empty()) << each.address;
        if (!result) {
            EXPECT_TRUE(result.error().message.starts_with(each.message)) << result.error().message;
        }
    }
    EXPECT_EQ(validate_control_plane_url(" https://plane.example//").value(), "https://plane.example");
}

TEST(ControlPlane, IsAskedWithTheDevicesToken)
{
    test::TemporaryStorage storage;
    test::ControlPlaneServer server;
    EXPECT_EQ(ControlPlane::from_settings(*storage, nullptr).error().message,
        "Enterprise Control Plane URL is not configured");
    ASSERT_TRUE(storage::set_setting(*storage, CONTROL_PLANE_URL_SETTING, server.url()));
    EXPECT_EQ(ControlPlane::from_settings(*storage, nullptr).value().send(operation::POLICY_SYNC).error().message,
        "Enterprise Control Plane bearer token is not configured");
    ASSERT_TRUE(storage::set_protected_setting(*storage, CONTROL_PLANE_TOKEN_SETTING, bytes_of(server.token())));

    auto const plane = ControlPlane::from_settings(*storage, nullptr).value();
    auto const policy = plane.ask<protocol::SignedPolicyEnvelope>(operation::POLICY_SYNC);
    ASSERT_TRUE(policy) << policy.error().message;
    EXPECT_TRUE(policy->verify({server.authority_key_hex()}, policy->issued_at_unix));

    server.server().set("/v1/enterprise/policy/sync", {.status = 403, .body = "go away"});
    auto const refused = plane.ask<protocol::SignedPolicyEnvelope>(operation::POLICY_SYNC);
    EXPECT_EQ(refused.error().message, "Policy sync failed (403 Forbidden): go away");
    EXPECT_EQ(refused.error().code, ErrorCode::Locked);
    server.server().set("/v1/enterprise/policy/sync", {.body = "{}"});
    EXPECT_TRUE(plane.ask<protocol::SignedPolicyEnvelope>(operation::POLICY_SYNC)
                    .error()
                    .message.starts_with("Invalid SignedPolicyEnvelope JSON: missing"));
}
