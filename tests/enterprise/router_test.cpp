#include "enterprise/router.h"

#include "base/json/writer.h"
#include "base/text.h"
#include "storage/program/enterprise_state.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sodium.h>

using namespace vembra;
using namespace vembra::enterprise::router;

static VaultRouterConfig acme()
{
    VaultRouterConfig config = VaultRouterConfig::from_manifest({
        .tenant_id = "acme",
        .allowed_domains = {"*.Acme.com/", "@mail.acme.org", "Übung.example"},
        .restricted_repo_patterns = {"github.com/Acme/*", "git@git.acme.com:tools"},
        .restricted_path_prefixes = {R"(C:\Work)", "/nowhere/../srv/acme"},
    });
    config.exact_allowed_hosts.push_back({"labs.example", "moon"});
    config.exact_allowed_hosts.push_back({"intranet", std::nullopt});
    return config;
}

TEST(VaultRouter, work_of_the_organisation_goes_to_its_vaults)
{
    struct Case {
        Capture capture;
        char const* vault;
    };
    std::vector<Case> const cases = {
        {{.git_origin = "git@github.com:ACME/rocket.git"}, "org:acme"},
        {{.git_origin = "https://github.com/acme/other"}, "org:acme"},
        {{.git_origin = "ada@git.acme.com:tools/x.git"}, "org:acme"},
        {{.git_origin = "ssh://git@github.com:22/acme/rocket"}, "org:acme"},
        {{.git_origin = "github.com:/acme/rocket"}, "org:acme"},
        {{.git_origin = "https://github.com/acme2/rocket"}, "personal"},
        {{.workspace_path = R"(\\?\c:\work\plans\2024)"}, "org:acme"},
        {{.workspace_path = "/srv/acme/plan.txt"}, "org:acme"},
        {{.workspace_path = R"(C:\Workshop)"}, "personal"},
        {{.url = "https://wiki.ACME.com/x"}, "org:acme"},
        {{.url = "https://acme.com:8443"}, "org:acme"},
        {{.url = "https://notacme.com/"}, "personal"},
        {{.url = "https://xn--bung-zra.example"}, "org:acme"},
        {{.url = "https://ÜBUNG.example/"}, "org:acme"},
        {{.url = "wss://acme.com/"}, "personal"},
        {{.url = "https://labs.example/"}, "space:moon"},
        {{.title = "Invoice of ACME.com"}, "quarantine"},
        {{.title = "Invoice"}, "personal"},
        {{.title = "Invoice of acme.com", .workspace_path = "/home/ann/bills"}, "personal"},
        {{.title = "Notes for the intranet"}, "personal"},
        {{.url = "https://mail.google.com/mail/u/0", .title = "Invoice of acme.com"}, "quarantine"},
        {{.url = "https://news.example", .title = "Invoice of acme.com"}, "personal"},
        {{.url = "about:blank", .title = "Invoice of acme.com"}, "personal"},
    };
    for (auto const& [capture, vault] : cases)
        EXPECT_EQ(route_capture(acme(), capture).text(), vault)
            << capture.url.value_or("") << capture.git_origin.value_or("") << capture.workspace_path.value_or("");
    VaultRouterConfig nobody = acme();
    nobody.tenant_id = " ";
    EXPECT_TRUE(route_capture(nobody, {.git_origin = "https://github.com/acme/x"}).is_personal());
}

// The organisation's policy lies in the system database as it came, with its authority's signature.
class SignedPolicy : public testing::Test {
protected:
    void SetUp() override
    {
        crypto_sign_keypair(m_public.data(), m_secret.data());
        ASSERT_TRUE(storage->write_system([](storage::Connection& system) {
            return system.run(
                "INSERT INTO org_policy_manifests VALUES ('m', 'acme', 'Acme', '[\"acme.com\"]', 0, 1, 0, "
                "1, '[\"github.com/acme\"]', '', 'key', 'signature', 1)");
        }));
    }

    void store(std::string const& document, int64_t expires, std::string_view signed_tenant = "acme")
    {
        std::string quoted;
        json::Writer(quoted).write(document);
        std::string const message = fmt::format(
            R"({{"allow_personal_vault":true,"byod_policy_mode":"managed_only","expires_at_unix":{},"issued_at_unix":1,)"
            R"("issuer_key_id":"k/ü","policy_epoch":7,"policy_json":{},"tenant_id":"{}"}})",
            expires, quoted, signed_tenant);
        Bytes signature(crypto_sign_BYTES);
        crypto_sign_detached(signature.data(), nullptr, bytes_of(message).data(), message.size(), m_secret.data());
        std::string const envelope = fmt::format(
            R"({{"tenant_id":"acme","policy_epoch":7,"byod_policy_mode":"managed_only","allow_personal_vault":true,)"
            R"("issued_at_unix":1,"expires_at_unix":{},"policy_json":{},"issuer_key_id":"k/ü","ed25519_sig_hex":"{}"}})",
            expires, quoted, hex_encode(signature));
        ASSERT_TRUE(storage->write_system([&](storage::Connection& system) -> Result<void> {
            TRY(storage::ensure_local_enterprise_state_table(system));
            TRY(system.run("INSERT OR REPLACE INTO local_enterprise_state (tenant_id, envelope_json, "
                           "issuer_pubkey_hex) VALUES ('acme', ?1, ?2)",
                envelope, hex_encode(m_public)));
            return {};
        }));
    }
    VaultRouterConfig load() { return VaultRouterConfig::load_all(*storage, system_clock())->front(); }

    test::TemporaryStorage storage;
    static constexpr int64_t LATER = 99'999'999'999;

private:
    Bytes m_public = Bytes(crypto_sign_PUBLICKEYBYTES);
    Bytes m_secret = Bytes(crypto_sign_SECRETKEYBYTES);
};

TEST_F(SignedPolicy, holds_over_what_the_device_joined_with)
{
    EXPECT_EQ(load().tenant_id, "acme");
    EXPECT_EQ(load().compliance_mode, "GdprStrict");

    store(R"({"complianceMode": "Standard", "defaultAmbiguousRouting": "personal", "workspacePrefixes": 7,
        "blockCrossVaultClipboardAndOcr": false, "exactAllowedHosts": [{"spaceId": "x"}, "", 3], "other": [null],
        "exactGitOrigins": [{"host": "GitLab.com", "orgSlug": "Moon", "spaceId": " lander "}, ["a.b", "c", null]]})",
        LATER);
    VaultRouterConfig const config = load();
    EXPECT_EQ(config.tenant_id, "acme");
    EXPECT_EQ(config.compliance_mode, "Standard");
    EXPECT_FALSE(config.quarantine_ambiguous);
    EXPECT_FALSE(config.block_cross_vault_clipboard_and_ocr);
    EXPECT_EQ(route_capture(config, {.url = "https://acme.com"}).text(), "org:acme"); // no good entry changes nothing
    EXPECT_EQ(route_capture(config, {.git_origin = "https://gitlab.com/moon/x"}).text(), "space:lander");
    EXPECT_EQ(route_capture(config, {.git_origin = "https://a.b/c/x"}).text(), "org:acme");
    EXPECT_TRUE(route_capture(config, {.git_origin = "https://github.com/acme/x"}).is_personal());

    store(R"({"complianceMode": "Soc2Audit", "exactAllowedHosts": ["new.example"]} and more)", LATER);
    EXPECT_EQ(load().compliance_mode, "GdprStrict");
    EXPECT_EQ(load().tenant_id, "acme");
}

TEST_F(SignedPolicy, speaks_for_its_own_organisation_only)
{
    store(R"({"exactAllowedHosts": ["one.example", {"host": "mine.example", "spaceId": "moon"}]})", LATER);
    ASSERT_TRUE(storage->write_system([](storage::Connection& system) -> Result<void> {
        return system.execute("INSERT INTO org_policy_manifests VALUES ('older', 'globex', 'Globex', "
                              "'[\"two.example\", \"one.example\"]', 0, 0, 0, 1, '', '', 'key', 'signature', 0); "
                              "INSERT INTO local_team_spaces (space_id, tenant_id, slug, display_name, created_at_ms) "
                              "VALUES ('moon', 'globex', '', '', 1)");
    }));
    auto const vault = [&](char const* page) {
        return vault_for(*storage, system_clock(), VaultId(), {.url = page}).value().text();
    };
    EXPECT_EQ(vault("https://one.example"), "org:acme"); // whose policy holds
    EXPECT_EQ(vault("https://two.example"), "org:globex"); // that the device still has work of
    EXPECT_EQ(vault("https://mine.example"), "personal"); // nobody gives away what goes to another one's space
}

// Its members read what lies there, and the user may only have opened it.
TEST_F(SignedPolicy, gives_no_team_what_nobody_has_kept_there)
{
    std::filesystem::path const folder = storage.home() / "Documents";
    store(fmt::format(R"({{"exactAllowedHosts": [{{"host": "bank.example", "spaceId": "mast"}}],
        "workspacePrefixes": [{{"path": "{}", "spaceId": "mast"}}]}})",
              folder.native()),
        LATER);
    auto const vault = [&](Capture const& work, std::optional<std::string> const& file = {}) {
        return vault_for(*storage, system_clock(), VaultId(), work, file)->text();
    };
    EXPECT_EQ(vault({.url = "https://bank.example"}), "org:acme");
    EXPECT_EQ(vault({.workspace_path = folder / "x"}), "org:acme");
    EXPECT_EQ(vault({}, folder / "diary.md"), "org:acme");
}

TEST_F(SignedPolicy, leaves_a_file_of_the_users_own_where_its_name_names_a_site)
{
    store(R"({"exactAllowedHosts": ["acme.com"]})", LATER);
    EXPECT_EQ(vault_for(*storage, system_clock(), VaultId(), {.title = "acme.com.md - gedit"}, "/home/ann/acme.com.md")
                  ->text(),
        "personal");
}

TEST_F(SignedPolicy, claims_no_end_of_addresses_that_many_share)
{
    store(R"({"exactAllowedHosts": ["co.uk", "*.github.io", "acme.co.uk"]})", LATER);
    auto const config = load();
    EXPECT_TRUE(route_capture(config, {.url = "https://www.allotments.co.uk/plot"}).is_personal());
    EXPECT_TRUE(route_capture(config, {.url = "https://ann.github.io"}).is_personal());
    EXPECT_EQ(route_capture(config, {.url = "https://www.acme.co.uk"}).text(), "org:acme");
}

TEST_F(SignedPolicy, claims_no_folder_that_holds_a_whole_home)
{
    namespace fs = std::filesystem;
    fs::path const home = storage.home();
    fs::create_directories(home / "acme");
    fs::create_directory_symlink(home, home / "acme" / "all");
    std::vector<std::string> claimed {"/", "/.", home, home / "", home.parent_path(), home / "acme" / "all",
        home / "gone" / "..", text::upper(home.native()), home / "acme"};
    std::string entries;
    for (std::string const& path : claimed)
        entries += (entries.empty() ? "" : ",") + fmt::format(R"({{"path": "{}"}})", path);
    store(fmt::format(R"({{"workspacePrefixes": [{}]}})", entries), LATER);
    auto const config = load();
    ASSERT_EQ(config.workspace_prefixes.size(), 1u);
    EXPECT_EQ(config.workspace_prefixes[0].path, home / "acme");

    // The settings in a home folder may come from anywhere. They don't take the rest along.
    std::string const origin = "https://github.com/acme/settings";
    EXPECT_TRUE(route_capture(config, {.workspace_path = home, .git_origin = origin}).is_personal());
    EXPECT_EQ(route_capture(config, {.workspace_path = home / "x", .git_origin = origin}).text(), "org:acme");
}

TEST_F(SignedPolicy, counts_only_while_its_signature_and_its_time_hold)
{
    std::string const policy = R"({"complianceMode": "HipaaStrict"})";
    store(policy, LATER);
    EXPECT_EQ(load().compliance_mode, "HipaaStrict");
    store(policy, 1);
    EXPECT_EQ(load().tenant_id, "acme");
    store(policy, LATER, "somebody-else");
    EXPECT_EQ(load().tenant_id, "acme");
}
