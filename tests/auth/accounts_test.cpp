#include "auth/accounts.h"
#include "auth/manager.h"

#include "net/http_client.h"
#include "storage/databases/connection.h"
#include "storage/program/settings.h"
#include "support/http_server.h"
#include "support/temporary_storage.h"

#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::auth;
using namespace vembra::auth::manager;
using testing::HasSubstr;

namespace {
struct Accounts : testing::Test {
    test::TemporaryStorage storage;
    test::HttpServer server;
    std::shared_ptr<net::HttpClient> client = net::make_http_client();
    net::Endpoints endpoints {.google_tokens = server.url(), .microsoft_login = server.url()};

    void sign_in(std::string id, int64_t at, std::optional<oidc::TokenResponse> tokens = {})
    {
        AuthAccount const account {.account_id = std::move(id),
            .provider = AuthProvider::Google,
            .email = "ann@example.com",
            .created_at_ms = at,
            .last_login_at_ms = at};
        EXPECT_TRUE(save_auth_account(*storage, account, tokens));
    }
    std::string access_token()
    {
        auto const token = load_access_token_for_provider(*storage, AuthProvider::Google);
        return !token ? token.error().message : *token ? (*token)->text() : "none";
    }
};
} // namespace

TEST_F(Accounts, the_setting_names_who_is_signed_in)
{
    EXPECT_EQ(load_active_auth_account(*storage).value(), std::nullopt);
    sign_in("google:1", 1000);
    sign_in("google:2", 3000);
    sign_in("google:1", 2000);
    auto const first = load_active_auth_account(*storage).value();
    EXPECT_EQ(first->account_id, "google:1");
    EXPECT_EQ(first->created_at_ms, 1000);
    EXPECT_EQ(first->last_login_at_ms, 2000);
    for (auto const& [stored, expected] :
        {std::pair("LOGGED_OUT", ""), {"google:gone", "google:2"}, {"", "google:2"}, {"google:1", "google:1"}}) {
        ASSERT_TRUE(storage::set_setting(*storage, "active_auth_account_id", stored));
        auto const account = load_active_auth_account(*storage).value();
        EXPECT_EQ(account ? account->account_id : "", expected) << stored;
    }
}

TEST_F(Accounts, an_access_token_is_refreshed_and_what_was_not_sent_again_stays)
{
    ::setenv("GOOGLE_CLIENT_ID", "desktop", true);
    ::setenv("GOOGLE_CLIENT_SECRET", "s&cret", true);
    EXPECT_EQ(access_token(), "none");
    sign_in("google:1", 1000, oidc::TokenResponse {.access_token = "first", .refresh_token = "again/+"});
    sign_in("google:1", 2000); // without tokens
    EXPECT_EQ(access_token(), "first");

    server.set("/token", {.body = R"({"access_token": "second", "expires_in": 3600, "more": 1})"});
    auto const fresh = refresh_access_token(*storage, *client, endpoints, AuthProvider::Google, 5000);
    ASSERT_TRUE(fresh) << fresh.error().message;
    EXPECT_EQ(fresh->text(), "second");
    EXPECT_EQ(access_token(), "second");
    EXPECT_EQ(load_active_auth_account(*storage).value()->token_expires_at_ms, 5000 + 3'600'000);
    EXPECT_THAT(server.last_request(),
        HasSubstr("client_id=desktop&client_secret=s%26cret&grant_type=refresh_token&refresh_token=again%2F%2B"));

    struct {
        int status;
        std::string body;
        std::string error;
    } const cases[] = {
        {400, R"({"error": "invalid_grant", "error_description": "Token has been revoked."})",
            "Google token refresh failed (400): invalid_grant: Token has been revoked."},
        {500, " <!DOCTYPE html><p>",
            "Google token refresh failed (500): Unexpected HTML error response from token endpoint."},
        {200, R"({"refresh_token": "hidden"})", "Failed to parse GoogleTokenResponse: "},
    };
    for (auto const& c : cases) {
        server.set("/token", {.status = c.status, .body = c.body});
        auto const failed = refresh_access_token(*storage, *client, endpoints, AuthProvider::Google, 5000);
        ASSERT_FALSE(failed);
        EXPECT_THAT(failed.error().message, HasSubstr(c.error));
        EXPECT_THAT(failed.error().message, Not(HasSubstr("hidden")));
    }
    EXPECT_EQ(access_token(), "second");
    ::unsetenv("GOOGLE_CLIENT_ID");
    ::unsetenv("GOOGLE_CLIENT_SECRET");
}

TEST_F(Accounts, the_portals_own_token_is_of_no_use_elsewhere)
{
    sign_in("google:1", 1000, oidc::TokenResponse {.access_token = "v1.abc"});
    EXPECT_EQ(access_token(), "none");
    EXPECT_EQ(refresh_access_token(*storage, *client, endpoints, AuthProvider::Google, 1).error().message,
        "No refresh token stored for provider google");
}

TEST_F(Accounts, registrations_are_found_where_their_files_were_put)
{
    for (char const* const variable : {"GOOGLE_CLIENT_ID", "VEMBRA_GOOGLE_CLIENT_ID", "GOOGLE_CLIENT_SECRET",
             "MICROSOFT_CLIENT_ID", "VEMBRA_MS_CLIENT_ID", "MICROSOFT_TENANT_ID", "VEMBRA_MS_TENANT_ID"})
        ::unsetenv(variable);
    EXPECT_THAT(oidc::google_client_id().error().message, HasSubstr("Google Client ID is not configured."));
    EXPECT_THAT(oidc::microsoft_client_config().error().message, HasSubstr("Microsoft Client ID is not configured."));
    EXPECT_EQ(oidc::microsoft_tenant(), "common");

    std::filesystem::path const keys = storage.home() / ".local/share/Vembra/keys";
    std::filesystem::create_directories(keys);
    auto const write = [&](char const* name, char const* text) { std::ofstream(keys / name) << text; };
    write("client_secret_web.json", R"({"web": {"client_id": "wrong"}})");
    write("client_secret_1.json", R"({"installed": {"client_id": "  ", "client_secret": "hush"}})");
    write("google_client_id.txt", " desktop \n");
    write("My Entra app.txt", "Application (client) ID:  1234 \r\nDirectory (tenant) ID: 5678 : x\n");
    EXPECT_EQ(oidc::google_client_id(), "desktop");
    EXPECT_EQ(oidc::google_client_id("  "), "desktop");
    EXPECT_EQ(oidc::google_client_id(" mine "), "mine");
    EXPECT_EQ(oidc::google_client_secret(), "hush");
    EXPECT_EQ(oidc::microsoft_client_config(), "1234");
    EXPECT_EQ(oidc::microsoft_tenant(), "5678");
    write("My Entra app.txt", "Accounts in any Organizational Directory\nDirectory (tenant) ID: 5678\n");
    EXPECT_EQ(oidc::microsoft_tenant(), "common");
    ::setenv("VEMBRA_MS_TENANT_ID", "example.org", true);
    EXPECT_EQ(oidc::microsoft_tenant(), "example.org");
    ::unsetenv("VEMBRA_MS_TENANT_ID");
}

TEST_F(Accounts, nobody_waits_for_a_service_that_says_nothing)
{
    server.set("/v1/userinfo", {.silent = true});
    AuthManager manager(*storage, system_clock(), {});
    auto answer = std::async(
        std::launch::async, [&] { return manager.client().send({.url = server.url("/v1/userinfo")}).error().code; });
    while (server.requests() == 0)
        std::this_thread::yield();
    manager.stop_waiting_for_browser();
    EXPECT_EQ(answer.get(), ErrorCode::Cancelled);
}
