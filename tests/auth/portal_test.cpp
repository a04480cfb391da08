#include "auth/portal.h"

#include "net/url.h"
#include "support/loopback_client.h"
#include "support/redirected_client.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <regex>

using namespace vembra;
using namespace vembra::auth::portal;
using testing::HasSubstr;
using testing::Not;

namespace {
struct Portal : testing::Test {
    test::TemporaryStorage storage;
    test::HttpServer service;
    std::string opened;
    auth::manager::AuthManager manager {*storage, system_clock(), outside()};

    net::Outside outside()
    {
        net::Outside outside {.client = std::make_shared<test::RedirectedClient>(service)};
        outside.endpoints.account_portal = "https://account.example.org";
        outside.open_browser = [this](std::string const& address) {
            opened = address;
            return Result<void>();
        };
        return outside;
    }
    std::string session()
    {
        auto const token = auth::manager::load_portal_session_token(*storage);
        return token ? std::string(text_of(token->view())) : "none";
    }
    std::string parameter(std::string const& name)
    {
        std::smatch found;
        return std::regex_search(opened, found, std::regex("[?&]" + name + "=([^&]*)")) ? found[1].str() : "";
    }
    std::string come_back(std::string const& query)
    {
        test::LoopbackClient client(uint16_t(std::stoi(parameter("desktop_port"))));
        client.send(fmt::format("GET /callback?{} HTTP/1.1\r\nConnection: close\r\n\r\n", query));
        return client.read();
    }
};
std::string const ANN = R"({"authenticated": true, "email": "Ann@Example.com ", "customerId": "c1",
    "sessionToken": " s1 ", "profile": {"fullName": "Ann", "primaryGoal": "Sail, ,Write"}})";
std::string const DESKTOP_CODE = "/api/account/auth/oauth/desktop-code";
} // namespace

TEST_F(Portal, who_signs_in_is_known_by_the_portal_alone)
{
    service.set("/api/account/auth/login", {.body = ANN});
    auto const account = login_with_password(manager, " ANN@example.com", " secret ");
    ASSERT_TRUE(account) << account.error().message;
    EXPECT_EQ(account->account_id, "c1");
    EXPECT_EQ(account->email, "ann@example.com");
    EXPECT_EQ(session(), "s1");
    EXPECT_THAT(service.last_request(), HasSubstr(R"({"email":"ann@example.com","password":" secret "})"));
    EXPECT_EQ(load_personal_profile(*storage)->primary_goals, (std::vector<std::string> {"Sail", "Write"}));

    // What is written down next goes to the one who is signed in then.
    service.set("/api/account/profile", {});
    EXPECT_TRUE(save_personal_profile(manager, {.full_name = " Ann B. "})->synced_to_portal);
    EXPECT_EQ(auth::manager::load_active_auth_account(*storage).value()->display_name, "Ann B.");
    ASSERT_TRUE(auth::manager::save_auth_account(*storage, {.account_id = "google:2", .email = "ben@example.com"}));
    EXPECT_EQ(session(), "none");
    EXPECT_FALSE(save_personal_profile(manager, {.full_name = "Ben"})->synced_to_portal);

    struct {
        test::HttpServer::Answer answer;
        std::string error;
    } const refusals[] = {
        {{.status = 401, .body = "<html>"}, "Invalid email or password (HTTP 401)"},
        {{.status = 401, .body = R"({"error": "Too many attempts"})"}, "Too many attempts"},
        {{.body = R"({"authenticated": false})"}, "Sign in rejected"},
        {{.body = R"({"authenticated": 1, "sessionToken": "hidden"})"}, "Invalid portal login response: "},
    };
    for (auto const& [answer, error] : refusals) {
        service.set("/api/account/auth/login", answer);
        std::string const told = login_with_password(manager, "ann@example.com", "x").error().message;
        EXPECT_THAT(told, HasSubstr(error));
        EXPECT_THAT(told, Not(HasSubstr("hidden")));
    }
}

TEST_F(Portal, one_way_back_from_the_browser_completes_a_sign_in)
{
    service.set(DESKTOP_CODE, {.body = ANN});
    std::promise<Result<records::AuthAccount>> ended;
    auto const address = start_portal_oauth_login(manager, " Google ", [&](auto account) { ended.set_value(account); });
    ASSERT_TRUE(address) << address.error().message;
    EXPECT_THAT(opened, testing::StartsWith("https://account.example.org/api/account/auth/oauth/google?desktop_port="));
    CallbackLink const link {.code = " code ", .state = parameter("desktop_state")};
    auto const account = complete_portal_deep_link(manager, link);
    ASSERT_TRUE(account) << account.error().message;
    EXPECT_THAT(complete_portal_deep_link(manager, link).error().message, HasSubstr("already consumed"));
    EXPECT_THAT(come_back("code=again&desktop_state=" + parameter("desktop_state")), HasSubstr("Account Connected"));
    EXPECT_EQ(ended.get_future().get()->account_id, "c1");
    EXPECT_EQ(service.requests(), 1);
    EXPECT_EQ(start_portal_oauth_login(manager, "apple", {}).error().message,
        "Unsupported OAuth provider. Use 'google' or 'microsoft'.");
}

TEST_F(Portal, what_others_send_through_the_browser_signs_nobody_in)
{
    service.set(DESKTOP_CODE, {.body = R"({"authenticated": true, "sessionToken": "s1"})"});
    struct {
        std::string query; // {} is the right state
        std::string error;
    } const attacks[] = {
        {"code=theirs", "OAuth callback missing desktop_state parameter"},
        {"error=Call+0900+123&desktop_state=theirs", "OAuth desktop_state mismatch; rejecting callback."},
        {"code=theirs&desktop_state=theirs", "OAuth desktop_state mismatch; rejecting callback."},
        {"token=theirs&code=c&desktop_state={}", "OAuth callback rejected: raw bearer token"},
        {"code=+&desktop_state={}", "OAuth callback missing single-use authorization code"},
        // The portal names nobody, but the address does.
        {"code=c&email=boss%40example.com&customer_id=boss&desktop_state={}",
            "OAuth code exchange missing verified email"},
    };
    for (auto const& [query, error] : attacks) {
        std::promise<Result<records::AuthAccount>> ended;
        ASSERT_TRUE(start_portal_oauth_login(manager, "google", [&](auto account) { ended.set_value(account); }));
        EXPECT_THAT(come_back(fmt::format(fmt::runtime(query), parameter("desktop_state"))),
            testing::AllOf(HasSubstr("You Are Not Signed In"), Not(HasSubstr("Account Connected"))));
        auto const account = ended.get_future().get();
        ASSERT_FALSE(account) << query;
        EXPECT_THAT(account.error().message, HasSubstr(error));
        manager.stop_waiting_for_browser(); // until the last wait has ended wholly
    }
    EXPECT_EQ(auth::manager::load_active_auth_account(*storage).value(), std::nullopt);
    EXPECT_EQ(session(), "none");
}
