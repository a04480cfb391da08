#include "enterprise/policy_sync.h"

#include "base/text.h"
#include "crypto/signature.h"
#include "storage/program/settings.h"
#include "storage/vaults/protected_settings.h"
#include "storage/vaults/vault_profiles.h"
#include "support/control_plane_server.h"
#include "support/temporary_storage.h"

#include <functional>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;
using protocol::SignedPolicyEnvelope;

namespace {

class PolicySync : public testing::Test {
protected:
    PolicySync() { EXPECT_TRUE(configure(server.tenant(), server.authority_key_hex())); }

    Result<void> configure(std::string tenant, std::optional<std::string> authority = {})
    {
        return save_local_enterprise_state(*storage,
            {.tenant_id = std::move(tenant),
                .control_plane_url = server.url() + "///",
                .bearer_token = server.token(),
                .authority_pubkey_hex = std::move(authority)});
    }
    Result<EnterprisePolicySyncStatus> sync()
    {
        return trigger_enterprise_policy_sync(
            *storage, TRY(ControlPlane::from_settings(*storage, net::make_http_client())), {});
    }
    SignedPolicyEnvelope policy(uint64_t epoch) const
    {
        int64_t const now = now_ms() / SECOND_MS;
        return {.tenant_id = server.tenant(),
            .policy_epoch = epoch,
            .issued_at_unix = now,
            .expires_at_unix = now + 3600,
            .policy_json = R"({"organizationName": "Acme Ltd", "allowedDomains": ["acme.example"]})"};
    }

    test::TemporaryStorage storage;
    test::ControlPlaneServer server;
};

} // namespace

TEST_F(PolicySync, takes_over_what_the_authority_has_signed)
{
    server.set_policy(policy(7));
    auto const status = sync().value();
    EXPECT_TRUE(status.configured);
    EXPECT_EQ(status.policy_epoch, 7u);
    EXPECT_FALSE(status.allow_personal_vault);
    EXPECT_EQ(status.control_plane_url, server.url());
    EXPECT_EQ(status.issuer_pubkey_hex, server.authority_key_hex());
    auto const manifests = storage->read_system(storage::list_org_policy_manifests).value();
    ASSERT_EQ(manifests.size(), 1u);
    EXPECT_EQ(manifests[0].organization_name, "Acme Ltd");
    EXPECT_EQ(sync()->policy_epoch, 7u) << "the same one says nothing new";
}

TEST_F(PolicySync, makes_the_rules_of_the_organisations_own_vaults_stricter)
{
    SignedPolicyEnvelope strict = policy(2);
    strict.policy_json = R"({"complianceMode": "GdprStrict", "allowCloudLlm": false})";
    server.set_policy(strict);
    ASSERT_TRUE(sync());
    auto const organisation = storage::vault_profile_in_force(*storage, VaultId("org:acme"));
    EXPECT_EQ(organisation.compliance_mode, ComplianceMode::GdprStrict);
    EXPECT_FALSE(organisation.allows_cloud_models());
    for (char const* vault : {"personal", "org:other"}) {
        auto const other = storage::vault_profile_in_force(*storage, VaultId(vault));
        EXPECT_EQ(other.compliance_mode, ComplianceMode::Standard) << vault;
        EXPECT_TRUE(other.allows_cloud_models()) << vault;
    }
}

TEST_F(PolicySync, changes_nothing_for_an_old_foreign_or_altered_policy)
{
    server.set_policy(policy(7));
    ASSERT_TRUE(sync());
    auto const with = [&](auto change) {
        SignedPolicyEnvelope envelope = policy(8);
        change(envelope);
        return server.signed_policy(envelope);
    };
    auto const after_signing = [&](auto change) {
        SignedPolicyEnvelope envelope = server.signed_policy(policy(8));
        change(envelope);
        return envelope;
    };
    struct {
        char const* what;
        SignedPolicyEnvelope envelope;
    } const cases[] = {
        {"older", with([](auto& e) { e.policy_epoch = 6; })},
        {"another one of the same number", with([](auto& e) {
             e.policy_epoch = 7;
             e.allow_personal_vault = true;
         })},
        {"ended", with([](auto& e) { e.expires_at_unix = now_ms() / SECOND_MS - 1; })},
        {"another organisation's", with([](auto& e) { e.tenant_id = "other"; })},
        {"altered", after_signing([](auto& e) { e.allow_personal_vault = true; })},
        {"with a higher number", after_signing([](auto& e) { e.policy_epoch = 9; })},
        {"signed by a stranger", test::ControlPlaneServer().signed_policy(policy(8))},
    };
    for (auto const& [what, envelope] : cases) {
        server.server().set("/v1/enterprise/policy/sync", {.body = records::serialize(envelope)});
        EXPECT_FALSE(sync()) << what;
        auto const status = enterprise_policy_sync_status(*storage).value();
        EXPECT_EQ(status.policy_epoch, 7u) << what;
        EXPECT_EQ(status.tenant_id, server.tenant()) << what;
        EXPECT_FALSE(status.allow_personal_vault) << what;
    }
}

TEST_F(PolicySync, accepts_the_lowest_number_that_the_organisation_still_allows)
{
    server.set_policy(policy(3));
    ASSERT_TRUE(sync());
    ASSERT_TRUE(storage->write_system(
        [](storage::Connection& system) { return system.run("UPDATE local_enterprise_state SET policy_epoch = 5"); }));
    server.set_policy(policy(4));
    EXPECT_FALSE(sync());
    server.set_policy(policy(5));
    EXPECT_TRUE(sync());
}

// A control plane may sign anew at each question, and for a short time.
TEST_F(PolicySync, goes_on_with_a_policy_that_is_prolonged)
{
    server.set_policy(policy(7));
    ASSERT_TRUE(sync());
    SignedPolicyEnvelope longer = policy(7);
    longer.expires_at_unix += 3600;
    server.set_policy(longer);
    EXPECT_TRUE(sync());
    auto const stored = storage->read_system(storage::load_enterprise_state)->envelope_json;
    EXPECT_EQ(records::deserialize<SignedPolicyEnvelope>(*stored)->expires_at_unix, longer.expires_at_unix);
}

// Set up without a name, a server could give itself any by its policy.
TEST_F(PolicySync, comes_from_where_the_organisation_was_reached)
{
    server.set_policy(policy(7));
    ASSERT_TRUE(sync());
    test::ControlPlaneServer stranger;
    stranger.set_policy(policy(8));
    for (char const* name : {"acme", " "}) {
        bool const is_set_up = save_local_enterprise_state(*storage,
            {.tenant_id = name,
                .control_plane_url = stranger.url(),
                .bearer_token = stranger.token(),
                .authority_pubkey_hex = stranger.authority_key_hex()})
                                   .has_value();
        EXPECT_FALSE(is_set_up && sync()) << name;
    }
    auto const acme = storage->read_system(
        [](storage::Connection& system) { return storage::load_enterprise_state_of(system, VaultId("org:acme")); });
    EXPECT_EQ(acme->control_plane_url, server.url());
    EXPECT_EQ(acme->issuer_public_key_hex, server.authority_key_hex());
    EXPECT_TRUE(save_local_enterprise_state(
        *storage, {.tenant_id = "acme", .control_plane_url = text::replace_all(server.url(), "http:", "HTTP:")}));
    EXPECT_FALSE(configure(std::string(NO_ORGANISATION))) << "its orders would reach what only the user has";
}

// Its management names it at each start, without its authority.
TEST_F(PolicySync, goes_on_after_the_device_was_set_up_with_another_organisation)
{
    server.set_policy(policy(7));
    ASSERT_TRUE(sync());
    test::ControlPlaneServer const next(system_clock(), "brick");
    ASSERT_TRUE(save_local_enterprise_state(*storage,
        {.tenant_id = "brick", .control_plane_url = next.url(), .authority_pubkey_hex = next.authority_key_hex()}));
    auto const apply = [&](SignedPolicyEnvelope const& envelope) {
        return apply_policy_envelope(*storage, envelope, {}, {server.url()}, NotNewer::IsReplay);
    };
    EXPECT_FALSE(apply(next.signed_policy(policy(8)))) << "one organisation signs nothing for another";
    EXPECT_TRUE(apply(server.signed_policy(policy(8))));
    ASSERT_TRUE(configure("acme"));
    server.set_policy(policy(9));
    EXPECT_TRUE(sync());
    auto const keys = authority_keys_of(*storage, {}, "acme").value();
    EXPECT_NE(std::ranges::find(keys, server.authority_key_hex()), keys.end()) << "its orders count again";
}

// Whoever types another address mustn't send the earlier organisation's token there, nor believe its authority.
TEST_F(PolicySync, keeps_the_secrets_of_two_organisations_apart)
{
    ASSERT_TRUE(configure("other"));
    EXPECT_EQ(storage::get_setting(*storage, AUTHORITY_KEY_SETTING).value(), "");
    ASSERT_TRUE(save_local_enterprise_state(
        *storage, {.tenant_id = "other", .control_plane_url = "https://control.example.org"}));
    EXPECT_FALSE(storage::get_protected_setting(*storage, CONTROL_PLANE_TOKEN_SETTING).value());
    EXPECT_FALSE(save_local_enterprise_state(*storage, {.tenant_id = "x", .control_plane_url = "http://example.org"}));
    EXPECT_EQ(storage::get_setting(*storage, CONTROL_PLANE_URL_SETTING).value(), "https://control.example.org");
}
