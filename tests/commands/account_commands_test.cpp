#include "base/text.h"
#include "commands/registry.h"
#include "daemon/capture/content_capture.h"
#include "daemon/care/backup.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/session_state.h"
#include "net/url.h"
#include "platform/files.h"
#include "protocol/vbz.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/program/enterprise_state.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"
#include "support/kept_events.h"
#include "support/loopback_client.h"
#include "support/redirected_client.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <future>
#include <gmock/gmock.h>
#include <regex>
#include <thread>

using namespace vembra;
using testing::HasSubstr;
using testing::Not;
using Json = nlohmann::json;

namespace {

std::string parameter(std::string const& address, std::string const& name)
{
    std::smatch found;
    return std::regex_search(address, found, std::regex("[?&]" + name + "=([^&]*)")) ? net::form_decoded(found[1].str())
                                                                                     : "";
}

struct AccountCommands : testing::Test {
    test::TemporaryHome home;
    test::HttpServer service; // plays all services at once
    std::function<std::string(std::string const& address)> browse; // where the browser is sent after a page
    std::vector<std::thread> browsers;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon = start();
    std::shared_ptr<test::KeptEvents> events = std::make_shared<test::KeptEvents>();

    AccountCommands()
    {
        ::setenv("GOOGLE_CLIENT_ID", "desktop", true);
        ::setenv("GOOGLE_CLIENT_SECRET", "hush", true);
        ::setenv("MICROSOFT_CLIENT_ID", "desktop", true);
        daemon->events().connect(events);
    }
    ~AccountCommands() override
    {
        for (char const* const name : {"GOOGLE_CLIENT_ID", "GOOGLE_CLIENT_SECRET", "MICROSOFT_CLIENT_ID"})
            ::unsetenv(name);
        for (std::thread& browser : browsers)
            browser.join();
    }

    std::shared_ptr<daemon::DaemonRuntimeState> start()
    {
        net::Outside outside {.client = std::make_shared<test::RedirectedClient>(service)};
        outside.endpoints.account_portal = "https://account.example.org";
        outside.open_browser = [this](std::string const& address) -> Result<void> {
            std::string const next = browse ? browse(address) : "";
            if (next.empty())
                return {}; // the user closes the page
            browsers.emplace_back([next] {
                auto const port = uint16_t(std::stoi(net::parse_url(next)->port));
                std::string const target = next.substr(next.find('/', 8));
                test::LoopbackClient client(port);
                client.send(fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n", target));
                client.read();
            });
            return {};
        };
        return daemon::DaemonRuntimeState::open(
            {.database = home.path() / "data" / "vembra.db"}, system_clock(), std::move(outside))
            .value();
    }
    Json call(std::string_view command, Json const& arguments = Json::object())
    {
        auto const answered = commands::registry().call({*daemon, *events}, command, arguments.dump());
        return answered ? Json::parse(*answered) : Json(answered.error().message);
    }
    // The names of the events since the last look, once there are so many.
    std::vector<std::string> told(size_t count)
    {
        for (int i = 0; i < 1000; ++i) {
            std::lock_guard const lock(events->mutex);
            if (events->emitted.size() >= count)
                break;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        std::lock_guard const lock(events->mutex);
        std::vector<std::string> names;
        for (auto const& [name, payload] : events->emitted)
            names.push_back(name);
        last_payload = events->emitted.empty() ? Json() : events->emitted.back().second;
        everything_told += Json(events->emitted).dump();
        events->emitted.clear();
        return names;
    }
    void add_vault(std::string const& id, std::string const& name)
    {
        ASSERT_TRUE(storage::upsert_vault_profile(daemon->storage(),
            {.vault_id = id,
                .display_name = name,
                .kind = records::VaultKind::Organization,
                .created_at_ms = now_ms()}));
    }

    Json last_payload;
    std::string everything_told;
};

std::vector<std::string> const SIGNED_IN = {"auth-state-changed", "auth-login-success"};

} // namespace

TEST_F(AccountCommands, the_owner_signs_in_without_any_service_and_out_again)
{
    EXPECT_EQ(call("get_auth_state")["currentAccount"], Json());
    Json const first = call("login_peravinth_local");
    EXPECT_EQ(first["accountId"], "peravinth:local_owner");
    EXPECT_EQ(told(2), SIGNED_IN);
    call("login_peravinth_local");
    Json const state = call("get_auth_state");
    EXPECT_EQ(state["currentAccount"]["createdAtMs"], first["createdAtMs"]);
    EXPECT_EQ(state["availableVaults"].size(), 1);
    EXPECT_EQ(state["isVaultLocked"], false);
    EXPECT_EQ(service.requests(), 0);

    told(0);
    EXPECT_EQ(call("logout"), Json());
    EXPECT_EQ(told(0), (std::vector<std::string> {"auth-state-changed", "sync-status-changed", "vault-state-changed"}));
    daemon.reset();
    daemon = start();
    EXPECT_EQ(call("get_auth_state")["isAuthenticated"], false);
    EXPECT_TRUE(daemon->open_vault());
}

TEST_F(AccountCommands, a_vault_is_switched_to_and_back)
{
    add_vault("org:acme", "Acme");
    Json const profile = call("switch_active_vault", {{"vaultId", "org:acme"}});
    EXPECT_EQ(profile["displayName"], "Acme");
    EXPECT_EQ(told(2), (std::vector<std::string> {"auth-state-changed", "vault-changed"}));
    EXPECT_EQ(call("get_auth_state")["activeVaultKind"], "organization");
    EXPECT_EQ(daemon->open_vault()->id.text(), "org:acme");
    for (char const* const missing : {"org:nobody", ""})
        EXPECT_THAT(call("switch_active_vault", {{"vaultId", missing}}).get<std::string>(),
            HasSubstr(fmt::format("Vault profile '{}' not found: ", missing)));
    EXPECT_EQ(told(0).size(), 0);

    // Signing out closes what a passphrase had opened, and leads home.
    ASSERT_TRUE(daemon->storage().keys().put_under_passphrase(VaultId("org:acme"), "four ferries at the pier"));
    ASSERT_TRUE(daemon->load_vault_again());
    auto const key = daemon->active_vault().key;
    call("logout");
    EXPECT_EQ(told(0).back(), "vault-changed"); // or windows would go on showing what they had
    EXPECT_FALSE(key->holds_key());
    EXPECT_FALSE(daemon->storage().keys().held(VaultId("org:acme")));
    EXPECT_EQ(daemon->open_vault()->id.text(), "personal");
    call("switch_active_vault", {{"vaultId", "org:acme"}});
    EXPECT_EQ(call("get_auth_state")["isVaultLocked"], true);
}

TEST_F(AccountCommands, a_sign_out_that_fails_leaves_the_memory_open)
{
    call("login_peravinth_local");
    ASSERT_TRUE(daemon->storage().write_system([](storage::Connection& system) {
        return system.execute(
            "CREATE TRIGGER t BEFORE DELETE ON auth_accounts BEGIN SELECT RAISE(FAIL, 'the disk is full'); END");
    }));
    EXPECT_THAT(call("logout").get<std::string>(), HasSubstr("the disk is full"));
    EXPECT_EQ(call("get_auth_state")["isAuthenticated"], true);
    EXPECT_TRUE(daemon->open_vault());
}

TEST_F(AccountCommands, the_next_user_begins_anew)
{
    call("login_peravinth_local");
    Json profile = call("get_user_personal_profile");
    profile["fullName"] = "Ann";
    call("save_user_personal_profile", {{"profile", profile}});
    call("complete_welcome_onboarding", {{"mode", "full"}, {"skippedProfile", false}});
    call("switch_sync_provider", {{"provider", "webDav"}, {"remotePath", "https://ann.example.org/dav"}});
    EXPECT_EQ(call("reset_local_user_profile"), Json());
    EXPECT_EQ(call("get_user_personal_profile")["fullName"], "");
    EXPECT_EQ(call("get_welcome_onboarding_status")["completed"], false);
    EXPECT_EQ(call("get_sync_status", {{"asksStore", false}})["config"]["provider"], "localFileSystem");
    EXPECT_EQ(call("get_auth_state")["isAuthenticated"], false);
}

TEST_F(AccountCommands, google_is_asked_by_the_portal_where_this_program_is_unknown_there)
{
    ::unsetenv("GOOGLE_CLIENT_ID");
    ::unsetenv("GOOGLE_CLIENT_SECRET");
    service.set("/api/account/auth/desktop-exchange", {.body = R"({"configured": true})"});
    EXPECT_THAT(call("start_google_login").get<std::string>(),
        testing::StartsWith("https://account.example.org/api/account/auth/oauth/google?"));
}

TEST_F(AccountCommands, google_and_microsoft_sign_in_through_the_browser)
{
    testing::internal::CaptureStderr();
    std::string verifier;
    auto const tokens = [&](std::string const& request) -> test::HttpServer::Answer {
        verifier = parameter("?" + request.substr(request.find("\r\n\r\n") + 4), "code_verifier");
        return {.body = R"({"access_token": "secret-access", "refresh_token": "secret-refresh", "id_token": "secret-id",
            "expires_in": 3600})"};
    };
    service.answer_with("/token", tokens);
    service.answer_with("/common/oauth2/v2.0/token", tokens);
    service.set("/v1/userinfo", {.body = R"({"sub": "7", "email": "ann@example.com", "name": "Ann"})"});
    service.set("/v1.0/me", {.body = R"({"id": "8", "userPrincipalName": "ann@example.org"})"});
    browse = [](std::string const& address) {
        return parameter(address, "redirect_uri") + "/?code=secret-code&state=" + parameter(address, "state");
    };

    std::string const google = call("start_google_login");
    EXPECT_THAT(google,
        testing::StartsWith(
            "https://accounts.google.com/o/oauth2/v2/auth?client_id=desktop&redirect_uri=http%3A%2F%2Flocalhost%3A"));
    EXPECT_THAT(google, HasSubstr("&code_challenge_method=S256&state="));
    EXPECT_EQ(told(2), SIGNED_IN) << last_payload;
    EXPECT_EQ(last_payload["accountId"], "google:7");
    EXPECT_EQ(verifier.size(), 43);
    EXPECT_EQ(
        auth::manager::load_access_token_for_provider(daemon->storage(), records::AuthProvider::Google).value()->text(),
        "secret-access");

    std::string const microsoft = call("start_microsoft_login", {{"tenant", " "}});
    EXPECT_THAT(microsoft, testing::StartsWith("https://login.microsoftonline.com/common/oauth2/v2.0/authorize?"));
    EXPECT_EQ(told(2), SIGNED_IN) << last_payload;
    EXPECT_EQ(last_payload["email"], "ann@example.org");
    EXPECT_EQ(last_payload["vaultId"], "personal");

    // An answer that can't be read may hold tokens.
    service.set("/token", {.body = R"({"refresh_token": "secret-refresh"})"});
    call("start_google_login");
    EXPECT_EQ(told(1), std::vector<std::string> {"auth-login-error"});
    EXPECT_THAT(last_payload.get<std::string>(), HasSubstr("Failed to parse GoogleTokenResponse"));
    EXPECT_THAT(everything_told, Not(HasSubstr("secret")));
    EXPECT_THAT(testing::internal::GetCapturedStderr(), Not(HasSubstr("secret")));
    for (auto const& file : std::filesystem::recursive_directory_iterator(home.path())) {
        auto const content = file.is_regular_file() ? *platform::read_file(file.path()) : std::nullopt;
        EXPECT_FALSE(content && text::contains(text_of(*content), "secret-")) << file.path();
    }

    call("logout");
    for (auto const provider : {records::AuthProvider::Google, records::AuthProvider::Microsoft})
        EXPECT_FALSE(auth::manager::load_access_token_for_provider(daemon->storage(), provider).value());
}

TEST_F(AccountCommands, a_tenant_is_no_path_and_its_vault_is_not_made_by_signing_in)
{
    service.set("/a%2Fb%3Fc/oauth2/v2.0/token", {.body = R"({"access_token": "t"})"});
    service.set("/v1.0/me", {.body = R"({"id": "8"})"});
    browse = [](std::string const& address) {
        return parameter(address, "redirect_uri") + "/?code=c&state=" + parameter(address, "state");
    };
    EXPECT_THAT(
        call("start_microsoft_login", {{"tenant", "a/b?c"}}).get<std::string>(), HasSubstr("/a%2Fb%3Fc/oauth2/"));
    EXPECT_EQ(told(2), SIGNED_IN) << last_payload;
    EXPECT_EQ(last_payload["vaultId"], "org:a/b?c");
    daemon.reset();
    daemon = start();
    EXPECT_EQ(daemon->active_vault_id().text(), "personal");
    EXPECT_EQ(call("list_vault_profiles").size(), 1);
}

TEST_F(AccountCommands, a_closed_page_keeps_nobody_from_trying_again)
{
    browse = [](std::string const&) { return ""; };
    call("start_google_login");
    EXPECT_THAT(call("start_google_login").get<std::string>(),
        HasSubstr("An OAuth sign-in listener for 'google' is already active"));
    EXPECT_EQ(call("cancel_browser_login"), Json());
    // Somebody else's answer signs nobody in, and neither does a refusal.
    browse = [](std::string const& address) {
        return parameter(address, "redirect_uri") + "/?code=theirs&state=theirs";
    };
    call("start_google_login");
    EXPECT_EQ(told(1), std::vector<std::string> {"auth-login-error"});
    EXPECT_EQ(last_payload, "OAuth state mismatch: potential CSRF attack detected");
    browse = [](std::string const& address) {
        return parameter(address, "redirect_uri") + "/?error=access_denied&state=" + parameter(address, "state");
    };
    call("cancel_browser_login");
    call("start_google_login");
    EXPECT_EQ(told(1), std::vector<std::string> {"auth-login-error"});
    EXPECT_EQ(last_payload, "OAuth provider error: access_denied");
    EXPECT_EQ(call("get_auth_state")["isAuthenticated"], false);
    EXPECT_EQ(service.requests(), 0);
}

// Everything goes on while the user switches back and forth.
TEST_F(AccountCommands, a_thousand_switches_put_nothing_into_the_wrong_vault)
{
    std::vector<std::string> const vaults = {"personal", "org:acme"};
    add_vault("org:acme", "Acme");
    ASSERT_TRUE(daemon->storage().write_system([](storage::Connection& system) {
        return system.run(
            "INSERT INTO org_policy_manifests VALUES ('m', 'acme', 'Acme', '[\"acme.example\"]', 0, 0, 0, "
            "1, '[]', '[]', 'key', 'signature', 1)");
    }));
    std::atomic<bool> is_over = false;
    std::vector<std::string> threads;
    std::vector<std::filesystem::path> backups;
    std::vector<std::thread> work;
    work.emplace_back([&] {
        for (int i = 0; !is_over; ++i) {
            // Whose page it is decides, and not which vault is open.
            std::string const& owner = vaults[size_t(i) % 2];
            (void)daemon::capture_focused_content(*daemon,
                {.text = fmt::format("Page {} belongs to {}, and says so in one long sentence.", i, owner),
                    .title = fmt::format("Page {}", i),
                    .app_name = "Reader",
                    .page_address = fmt::format("https://{}/{}", i % 2 ? "acme.example" : "ann.example", i),
                    .captured_at_ms = now_ms(),
                    .vault = daemon->active_vault_id()});
        }
    });
    work.emplace_back([&] {
        while (!is_over) {
            Json const thread = call("create_chat_thread", {{"title", "Talk"}});
            threads.push_back(thread["id"]);
            call("send_chat_message",
                {{"threadId", threads.back()}, {"userMessage", "What was read on page 1?"},
                    {"onEvent", "__CHANNEL__:1"}});
        }
    });
    work.emplace_back([&] {
        while (!is_over) {
            std::filesystem::path const path = home.path() / fmt::format("{}.vbz", backups.size());
            if (daemon::sync::export_vbz_backup(*daemon, path.string()))
                backups.push_back(path);
        }
    });
    for (int i = 0; i < 1000; ++i) {
        ASSERT_EQ(call("switch_active_vault", {{"vaultId", vaults[size_t(i + 1) % 2]}})["vaultId"],
            vaults[size_t(i + 1) % 2]);
        told(0);
    }
    is_over = true;
    for (std::thread& thread : work)
        thread.join();

    storage::Storage& storage = daemon->storage();
    for (std::string const& name : vaults) {
        VaultId const vault(name);
        std::string const other = vaults[name == vaults[0]];
        std::string words;
        ASSERT_TRUE(
            storage.read(vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<void> {
                for (auto const& passage : TRY(storage::load<records::DocumentChunkV2>(db, &cipher, "WHERE 1")))
                    words += passage.raw_text;
                return {};
            }));
        EXPECT_THAT(words, HasSubstr("belongs to " + name));
        EXPECT_THAT(words, Not(HasSubstr("belongs to " + other)));
    }
    size_t messages = 0;
    for (std::string const& id : threads) {
        std::vector<std::string> found_in;
        for (std::string const& name : vaults) {
            auto const kept = storage.read(VaultId(name), [&](storage::Connection& db) -> Result<int64_t> {
                return db.one<int64_t>("SELECT COUNT(*) FROM chat_messages WHERE thread_id = ?1", id);
            });
            if (kept.value() > 0)
                found_in.push_back(name);
            messages += size_t(kept.value());
        }
        EXPECT_LE(found_in.size(), 1);
    }
    EXPECT_GT(messages, 0);
    ASSERT_FALSE(backups.empty());
    for (std::filesystem::path const& path : backups) {
        size_t opened_by = 0;
        for (std::string const& name : vaults) {
            auto const payload = protocol::vbz::decode_bundle(
                **platform::read_file(path), storage::archive_keys(storage, VaultId(name))->front());
            if (!payload)
                continue;
            ++opened_by;
            EXPECT_EQ(payload->vault_id, name);
            for (auto const& passage : payload->document_chunks)
                EXPECT_THAT(passage.raw_text, HasSubstr("belongs to " + name));
        }
        EXPECT_EQ(opened_by, 1);
    }
}
