#include "daemon/capture/content_capture.h"
#include "support/command_test.h"
#include "support/control_plane_server.h"
#include "support/stopped_clock.h"

#include <gmock/gmock.h>

using namespace vembra;
using Json = nlohmann::json;

struct OrganisationCommands : test::CommandTest { };

TEST_F(OrganisationCommands, say_nothing_of_organisations_on_a_device_without_one)
{
    EXPECT_EQ(call("get_enterprise_policy_sync_status", Json::object()),
        Json::parse(R"({"configured": false, "tenantId": null, "controlPlaneUrl": null, "policyEpoch": 0,
            "userAuthzEpoch": 0, "byodPolicyMode": "attested_byod", "allowPersonalVault": true,
            "readAccessLocked": false, "lastSyncedUnix": 0, "issuerPubkeyHex": null})"));
    EXPECT_EQ(call("get_organisation_overview", Json::object()), Json());
    EXPECT_EQ(call("trigger_enterprise_policy_sync", Json::object()), "Enterprise Control Plane URL is not configured");
    EXPECT_TRUE(events.emitted.empty());
}

TEST_F(OrganisationCommands, set_up_a_control_plane_and_fetch_its_policy)
{
    test::ControlPlaneServer server;
    int64_t const now = now_ms() / SECOND_MS;
    server.set_policy({.tenant_id = server.tenant(),
        .policy_epoch = 3,
        .issued_at_unix = now,
        .expires_at_unix = now + 3600,
        .policy_json = R"({"organizationName": "Acme Ltd", "complianceMode": "HipaaStrict",
            "exactAllowedHosts": ["acme.example"], "exactGitOrigins": [{"host": "github.com", "orgSlug": "acme"}]})"});
    Json const configured = call("configure_enterprise_control_plane",
        {{"tenantId", " acme "}, {"controlPlaneUrl", server.url() + "/"}, {"bearerToken", server.token()},
            {"authorityPubkeyHex", server.authority_key_hex()}});
    EXPECT_EQ(configured["tenantId"], "acme");
    EXPECT_EQ(configured["controlPlaneUrl"], server.url());
    EXPECT_TRUE(configured["configured"]);

    Json const synced = call("trigger_enterprise_policy_sync", Json::object());
    EXPECT_EQ(synced["policyEpoch"], 3);
    ASSERT_EQ(events.emitted.size(), 1u);
    EXPECT_EQ(events.emitted[0], std::pair(std::string("enterprise-policy-synced"), synced));

    Json const overview = call("get_organisation_overview", Json::object());
    EXPECT_EQ(overview["name"], "Acme Ltd");
    EXPECT_EQ(overview["ownSites"], Json({"acme.example"}));
    EXPECT_EQ(overview["ownRepositories"], Json({"github.com/acme"}));
    EXPECT_TRUE(overview["forbidsCopying"]);
    EXPECT_TRUE(overview["forbidsClouds"]);
    EXPECT_TRUE(overview["forbidsPersonalVault"]);
    EXPECT_FALSE(overview["isManaged"]);
    EXPECT_EQ(overview["earlier"], Json::array());

    call("configure_enterprise_control_plane",
        {{"tenantId", "brick"}, {"controlPlaneUrl", "https://brick.example"}, {"bearerToken", "t"}});
    Json const next = call("get_organisation_overview", Json::object());
    EXPECT_EQ(next["name"], "brick");
    EXPECT_EQ(next["ownSites"], Json::array());
    EXPECT_EQ(next["earlier"], Json::parse(R"([{"name": "Acme Ltd", "claims": ["acme.example", "github.com/acme"]}])"));
}

TEST_F(OrganisationCommands, a_policy_forbids_the_users_own_vault_only_while_it_holds)
{
    test::StoppedClock clock {now_ms()};
    daemon.reset();
    daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    test::ControlPlaneServer server(clock);
    int64_t const now = clock.ms / SECOND_MS;
    server.set_policy(
        {.tenant_id = server.tenant(), .policy_epoch = 3, .expires_at_unix = now + 3600, .policy_json = "{}"});
    call("configure_enterprise_control_plane",
        {{"tenantId", "acme"}, {"controlPlaneUrl", server.url()}, {"bearerToken", server.token()},
            {"authorityPubkeyHex", server.authority_key_hex()}});
    EXPECT_EQ(call("trigger_enterprise_policy_sync", Json::object())["policyEpoch"], 3);
    Json const personal {{"vaultId", "personal"}};
    EXPECT_EQ(call("switch_active_vault", personal),
        "Organization policy prohibits switching to Personal Vault on this device");
    clock.ms += 3600 * SECOND_MS;
    EXPECT_EQ(call("switch_active_vault", personal)["vaultId"], "personal");
    EXPECT_FALSE(call("get_organisation_overview", Json::object())["forbidsPersonalVault"]);
}

TEST_F(OrganisationCommands, show_what_may_be_the_organisations_until_the_user_says_whose_it_is)
{
    auto const join = [&](std::string policy) {
        return daemon->storage().write_system([&](storage::Connection& system) {
            return system.run("INSERT OR REPLACE INTO org_policy_manifests VALUES ('m', 'acme', 'Acme', "
                              "'[\"acme.example\"]', ?1, 0, 0, 1, '[]', '[]', 'key', 'signature', 1)",
                policy == "strict");
        });
    };
    ASSERT_TRUE(join("lax"));
    auto const read = [&](std::string title) {
        auto const kept = daemon::capture_focused_content(*daemon,
            {.text = "The " + title + " is about a lighthouse, a ferry and all that stands between them.",
                .title = title + " for acme.example",
                .app_name = "firefox",
                .captured_at_ms = now_ms()});
        return kept && *kept ? (*kept)->artifact_id : std::string();
    };
    std::string const letter = read("letter"), offer = read("offer"), plan = read("plan");
    auto const found = [&] { return call("answer_quickly", {{"question", "lighthouse"}, {"limit", 9}}).size(); };
    EXPECT_EQ(call("list_put_aside", Json::object()).size(), 3u);
    EXPECT_EQ(found(), 0u);

    EXPECT_EQ(call("keep_put_aside", {{"artifactId", letter}}), Json());
    EXPECT_EQ(found(), 1u);
    EXPECT_EQ(call("forget_put_aside", {{"artifactId", offer}}), Json());
    EXPECT_EQ(call("keep_put_aside", {{"artifactId", offer}}), "This isn’t there any more");
    ASSERT_TRUE(join("strict"));
    EXPECT_THAT(call("keep_put_aside", {{"artifactId", plan}}).dump(), testing::HasSubstr("CROSS_VAULT_EXFIL_BLOCKED"));
    EXPECT_EQ(call("list_put_aside", Json::object())[0]["artifactId"], plan);
}
