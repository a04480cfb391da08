#include "base/base64.h"
#include "enterprise/device/device.h"
#include "enterprise/org_policy.h"
#include "enterprise/sign_in/trust_bundle.h"
#include "net/url.h"
#include "storage/program/enterprise_state.h"
#include "support/command_test.h"
#include "support/control_plane_server.h"
#include "support/identity_provider.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace vembra;
using testing::HasSubstr;
using Json = nlohmann::json;

namespace {

// A device whose organisation's authority is the test, and which has enrolled its manifest.
struct OrganisationSignIn : test::CommandTest {
    OrganisationSignIn()
    {
        daemon.reset();
        net::Outside outside;
        outside.open_browser = [this](std::string const& address) { return browse(address); };
        daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, system_clock(),
            outside, {.anchors = {{authority(), authority()}}})
                     .value();
    }

    std::string authority() const { return hex_encode(key.public_key()); }

    storage::OrgPolicyManifest sign(storage::OrgPolicyManifest manifest) const
    {
        manifest.signature_hex = hex_encode(key.sign(bytes_of(enterprise::signed_text(manifest))));
        return manifest;
    }
    storage::OrgPolicyManifest signed_manifest() const
    {
        return sign({.manifest_id = "m1",
            .tenant_id = "acme",
            .organization_name = "Acme",
            .allowed_domains = {"acme.example"},
            .enforce_hipaa = true,
            .public_key_hex = authority(),
            .enrolled_at_ms = 5});
    }

    enterprise::OrgSsoTrustBundle signed_bundle(int64_t issued_at_ms = 6) const
    {
        enterprise::OrgSsoTrustBundle bundle {.manifest_id = "m1",
            .tenant_id = "acme",
            .oidc_issuer = provider.issuer(),
            .oidc_client_id = "desktop",
            .oidc_jwks = records::deserialize<enterprise::oidc::OidcJwksResponse>(provider.jwks()).value(),
            .public_key_hex = authority(),
            .issued_at_ms = issued_at_ms};
        bundle.signature_hex = hex_encode(key.sign(bytes_of(bundle.signed_text())));
        return bundle;
    }

    void enrol()
    {
        ASSERT_TRUE(answer("enroll_org_policy", Json {{"manifestJson", records::serialize(signed_manifest())}}.dump()));
        ASSERT_TRUE(
            answer("enroll_org_sso_trust_bundle", Json {{"bundleJson", records::serialize(signed_bundle())}}.dump()));
    }

    static Json wait_for(test::KeptEvents& kept, std::string_view event)
    {
        for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
            std::lock_guard const lock(kept.mutex);
            for (auto const& [name, value] : kept.emitted) {
                if (name == event || name == "auth-login-error")
                    return value;
            }
        }
        return nullptr;
    }

    // The provider's page sends the browser back at once.
    Result<void> browse(std::string const& address)
    {
        auto const parameter = [&](std::string const& name) {
            size_t const at = address.find(name + "=") + name.size() + 1;
            return net::percent_decoded(address.substr(at, address.find('&', at) - at));
        };
        browser = std::jthread([to = parameter("redirect_uri"), state = parameter("state")] {
            (void)net::make_http_client()->send({.url = to + "/?code=c&state=" + state});
        });
        return {};
    }

    crypto::SigningKey key = crypto::SigningKey::from_seed(Bytes(32, 7)).value();
    test::IdentityProvider provider;
    std::jthread browser;
};

} // namespace

TEST_F(OrganisationSignIn, a_member_signs_in_at_the_provider_that_the_authority_named)
{
    enrol();
    provider.claim(R"("sub":"ann")"); // name and address are told to who asks
    provider.tell_of_user(R"({"sub":"ann","email":"ann@acme.example","name":"Ann"})");
    auto const kept = std::make_shared<test::KeptEvents>();
    daemon->events().connect(kept);
    ASSERT_TRUE(answer("start_oidc_sso_login", R"({"tenantId":"acme"})"));
    Json const account = wait_for(*kept, "auth-login-success");
    EXPECT_EQ(account["email"], "ann@acme.example");
    EXPECT_EQ(account["accountId"], "oidc:acme:ann");
    EXPECT_EQ(daemon->active_vault_id().text(), "org:acme");
    EXPECT_EQ(wait_for(*kept, "vault-changed")["vaultId"], "org:acme"); // the window shows that one from now on
}

TEST_F(OrganisationSignIn, a_token_signs_in_once)
{
    enrol();
    std::string const answered = net::make_http_client()->send({.url = provider.issuer() + "/token"}).value().body;
    std::string const token = Json::parse(answered)["id_token"];
    auto const sign_in = [&](std::string const& jwt) {
        return call("complete_oidc_sso_login", {{"idTokenJwt", jwt}, {"tenantId", "acme"}});
    };
    EXPECT_EQ(sign_in(token)["accountId"], "oidc:acme:ann");
    EXPECT_EQ(sign_in(token), "OIDC ID token replay detected");
    EXPECT_EQ(sign_in(token + "="), "OIDC ID token replay detected"); // the same signature, written otherwise
}

TEST_F(OrganisationSignIn, what_the_authority_has_not_signed_changes_nothing)
{
    Json manifest = Json::parse(records::serialize(signed_manifest()));
    manifest["allowedDomains"].push_back("evil.example");
    EXPECT_EQ(call("enroll_org_policy", {{"manifestJson", manifest.dump()}}),
        "Org policy verification failed: Cryptographic signature verification failed");
    EXPECT_THAT(call("enroll_org_sso_trust_bundle", {{"bundleJson", records::serialize(signed_bundle())}}),
        HasSubstr("no signed OrgPolicyManifest enrolled"));
    EXPECT_THAT(call("start_oidc_sso_login", {{"tenantId", "acme"}}), HasSubstr("Enterprise SSO rejected"));
    EXPECT_EQ(call("list_vault_profiles", Json::object()).size(), 1);

    enrol();
    auto bundle = signed_bundle();
    bundle.oidc_issuer = "https://evil.example";
    EXPECT_THAT(call("enroll_org_sso_trust_bundle", {{"bundleJson", records::serialize(bundle)}}),
        HasSubstr("signature verification failed"));
    EXPECT_EQ(
        enterprise::resolve_sso_trust_bundle(daemon->storage(), daemon->device().anchors(), "acme").value().oidc_issuer,
        provider.issuer());
}

TEST_F(OrganisationSignIn, an_old_file_takes_the_place_of_nothing)
{
    enrol();
    auto const enrol_manifest = [&](auto const& change) {
        auto manifest = signed_manifest();
        change(manifest);
        return call("enroll_org_policy", {{"manifestJson", records::serialize(sign(manifest))}});
    };
    EXPECT_THAT(enrol_manifest([](auto& manifest) {
        manifest.enrolled_at_ms = 4;
        manifest.enforce_hipaa = false;
    }),
        HasSubstr("A newer one is here already"));
    EXPECT_THAT(enrol_manifest([](auto& manifest) { manifest.tenant_id = "brick"; }), HasSubstr("'acme' has"));
    EXPECT_THAT(call("enroll_org_sso_trust_bundle", {{"bundleJson", records::serialize(signed_bundle(5))}}),
        HasSubstr("newer SSO trust bundle"));
    EXPECT_TRUE(enrol_manifest([](auto& manifest) { manifest.enrolled_at_ms = 6; }).is_object());
}

TEST_F(OrganisationSignIn, nobody_is_sent_to_a_file_nor_to_whoever_listens_on_the_way)
{
    enrol();
    provider.server().set("/.well-known/openid-configuration",
        {.body = Json {{"issuer", provider.issuer()}, {"authorization_endpoint", "file://localhost/usr"},
             {"token_endpoint", provider.issuer()}, {"jwks_uri", provider.issuer()}}
                     .dump()});
    EXPECT_THAT(call("start_oidc_sso_login", {{"tenantId", "acme"}}), HasSubstr("'file://localhost/usr' isn't https"));
    auto bundle = signed_bundle(7);
    bundle.oidc_issuer = "http://id.acme.example";
    bundle.signature_hex = hex_encode(key.sign(bytes_of(bundle.signed_text())));
    ASSERT_TRUE(call("enroll_org_sso_trust_bundle", {{"bundleJson", records::serialize(bundle)}}).is_object());
    EXPECT_THAT(call("start_oidc_sso_login", {{"tenantId", "acme"}}), HasSubstr("'http://id.acme.example/"));
}

TEST_F(OrganisationSignIn, enrolling_again_leaves_the_vault_readable)
{
    enrol();
    VaultId const vault("org:acme");
    ASSERT_TRUE(
        daemon->storage().write(vault, [](storage::Connection& db) { return db.run("CREATE TABLE kept (a)"); }));
    enrol();
    daemon.reset();
    daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    EXPECT_TRUE(daemon->storage().read(vault, [](storage::Connection& db) { return db.run("SELECT * FROM kept"); }));
}

TEST_F(OrganisationSignIn, leads_to_the_provider_that_is_named_and_to_none_whose_name_is_empty)
{
    test::ControlPlaneServer server;
    server.set_policy({.tenant_id = "acme",
        .policy_epoch = 2,
        .expires_at_unix = INT64_MAX,
        .policy_json = R"({"ssoConfig": {"samlEnabled": true, "samlIdpSsoUrl": "https://id.acme.example/sso",
            "samlSpEntityId": "vembra", "samlIdpX509CertPem": "MII", "oidcIssuer": "", "oidcClientId": " "}})"});
    call("configure_enterprise_control_plane",
        {{"tenantId", "acme"}, {"controlPlaneUrl", server.url()}, {"bearerToken", server.token()},
            {"authorityPubkeyHex", server.authority_key_hex()}});
    ASSERT_TRUE(call("trigger_enterprise_policy_sync", Json::object()).is_object());
    EXPECT_EQ(call("get_sign_in_ways", Json::object())["organisation"], "acme");
    // The port that the provider answers to may be taken here.
    EXPECT_THAT(call("start_organisation_login", Json::object()).dump(), testing::Not(HasSubstr("OIDC")));
}

TEST_F(OrganisationSignIn, a_saml_request_is_bound_to_its_answer)
{
    std::string const address = call("start_saml_sso_login",
        {{"idpSsoUrl", " https://id.acme.example/sso?a=1 "}, {"spEntityId", "urn:<vembra>"},
            {"acsUrl", "http://localhost:1/saml"}});
    EXPECT_THAT(address, testing::StartsWith("https://id.acme.example/sso?a=1&SAMLRequest="));
    EXPECT_EQ(
        call("start_saml_sso_login", {{"idpSsoUrl", "http://id.acme.example"}, {"spEntityId", "x"}, {"acsUrl", "y"}}),
        "SAML IdP SSO URL must use HTTPS (got 'http')");
    EXPECT_THAT(call("get_saml_sp_metadata_xml", {{"entityId", "urn:\"x\""}, {"acsUrl", "http://localhost:1/saml"}}),
        HasSubstr("entityID=\"urn:&quot;x&quot;\""));
}
