#include "auth/provider_sign_in.h"

#include "auth/loopback_receiver.h"
#include "auth/pkce.h"
#include "base/text.h"
#include "net/account_portal.h"
#include "net/url.h"
#include "storage/storage.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace vembra::auth {

using manager::AuthManager;
using records::AuthAccount;
using records::AuthProvider;
using records::field;

namespace {

// A sign-in from its first page until the browser is back.
struct BrowserSignIn {
    AuthManager& manager;
    std::string client_id;
    std::optional<std::string> client_secret {};
    std::string tenant {};
    pkce::PkcePair pkce = pkce::generate_pkce_pair();
    pkce::LoopbackListener listener {};
    std::string redirect_uri {};
};

struct GoogleUserInfo {
    std::string sub;
    std::string email;
    std::optional<std::string> name;
    std::optional<std::string> picture;
    std::optional<bool> email_verified;

    static records::RecordTable const& record()
    {
        using G = GoogleUserInfo;
        static records::RecordTable const table("GoogleUserInfo", "",
            {
                field(&G::sub, "sub"),
                field(&G::email, "email"),
                field(&G::name, "name"),
                field(&G::picture, "picture"),
                field(&G::email_verified, "email_verified").as("email_verified"),
            });
        return table;
    }
};

struct MicrosoftGraphUser {
    std::string id;
    std::optional<std::string> display_name;
    std::optional<std::string> mail;
    std::optional<std::string> user_principal_name;

    static records::RecordTable const& record()
    {
        using M = MicrosoftGraphUser;
        static records::RecordTable const table("MicrosoftGraphUser", "",
            {
                field(&M::id, "id"),
                field(&M::display_name, "display_name"),
                field(&M::mail, "mail"),
                field(&M::user_principal_name, "user_principal_name"),
            });
        return table;
    }
};

// Whom the tokens belong to. The texts begin its errors.
struct Question {
    std::string url;
    std::string_view unsent;
    std::string_view refused;
    std::string_view record;
};
template <typename User>
Result<User> ask_user(net::HttpClient& client, std::string const& token, Question const& question)
{
    auto const response = client.send({.url = question.url,
        .headers = {{"Authorization", "Bearer " + token, true}, {"Accept", "application/json"}},
        .time_limit = std::chrono::seconds(15)});
    if (!response)
        return fail(response.error().prefixed(question.unsent));
    if (!response->is_success())
        return fail(fmt::format("{} ({}): {}", question.refused, response->status, response->body));
    auto user = records::deserialize<User>(response->body);
    if (!user)
        return fail(
            fmt::format("Failed to parse {}: {}; body={}", question.record, user.error().message, response->body));
    return user;
}

Result<AuthAccount> keep(AuthManager& manager, AuthAccount account, oidc::TokenResponse const& tokens,
    std::string_view what_failed, std::string const& summary)
{
    account.created_at_ms = account.last_login_at_ms = manager.clock().now_ms();
    account.token_expires_at_ms = tokens.expires_at_ms(account.created_at_ms);
    storage::Storage& storage = manager.storage();
    if (auto const saved = manager::save_auth_account(storage, account, tokens); !saved)
        return fail(saved.error().prefixed(what_failed));
    manager::note_sign_in(storage, account, summary);
    return account;
}

Result<oidc::TokenResponse> exchange_google_code(BrowserSignIn const& sign_in, std::string const& code)
{
    AuthManager& manager = sign_in.manager;
    if (sign_in.client_secret)
        return oidc::request_tokens(manager.client(), manager.endpoints().google_tokens + "/token",
            net::query_of({{"client_id", sign_in.client_id}, {"client_secret", *sign_in.client_secret},
                {"grant_type", "authorization_code"}, {"code", code}, {"code_verifier", sign_in.pkce.code_verifier},
                {"redirect_uri", sign_in.redirect_uri}}),
            "Google", "token exchange", manager.endpoints());
    return oidc::exchange_google_code_via_broker(manager.client(),
        net::account_api_base_url(manager.endpoints()) + std::string(oidc::GOOGLE_BROKER_PATH),
        {.grant_type = "authorization_code",
            .client_id = sign_in.client_id,
            .code = code,
            .code_verifier = sign_in.pkce.code_verifier,
            .redirect_uri = sign_in.redirect_uri},
        "Google token exchange failed", manager.endpoints());
}

Result<AuthAccount> finish_google(BrowserSignIn const& sign_in, std::string const& code)
{
    AuthManager& manager = sign_in.manager;
    auto const tokens = TRY(exchange_google_code(sign_in, code));
    auto const user = TRY(ask_user<GoogleUserInfo>(manager.client(), tokens.access_token,
        {manager.endpoints().google_userinfo + "/v1/userinfo",
            "Failed to fetch Google user info: ", "Google userinfo failed", "GoogleUserInfo"}));
    return keep(manager,
        {.account_id = "google:" + user.sub,
            .provider = AuthProvider::Google,
            .email = user.email,
            .display_name = user.name,
            .avatar_url = user.picture},
        tokens, "Failed to persist auth account: ",
        fmt::format("User '{}' authenticated via Google OAuth 2.0 PKCE (drive.appdata scope granted)", user.email));
}

std::string microsoft_url(BrowserSignIn const& sign_in, std::string_view path)
{
    return fmt::format("{}/{}/oauth2/v2.0/{}", sign_in.manager.endpoints().microsoft_login,
        net::percent_encoded(sign_in.tenant), path);
}

Result<AuthAccount> finish_microsoft(BrowserSignIn const& sign_in, std::string const& code)
{
    AuthManager& manager = sign_in.manager;
    auto const tokens = TRY(oidc::request_tokens(manager.client(), microsoft_url(sign_in, "token"),
        net::query_of({{"client_id", sign_in.client_id}, {"grant_type", "authorization_code"}, {"code", code},
            {"code_verifier", sign_in.pkce.code_verifier}, {"redirect_uri", sign_in.redirect_uri}}),
        "Microsoft", "token exchange", manager.endpoints()));
    auto const user = TRY(ask_user<MicrosoftGraphUser>(manager.client(), tokens.access_token,
        {manager.endpoints().microsoft + "/v1.0/me",
            "Failed to query Microsoft Graph /me: ", "Microsoft Graph /me failed", "MicrosoftGraphUser"}));
    bool const is_of_tenant = sign_in.tenant != "common";
    std::string const email = user.mail ? *user.mail : user.user_principal_name.value_or(user.id + "@microsoft.local");
    return keep(manager,
        {.account_id = "microsoft:" + user.id,
            .provider = AuthProvider::Microsoft,
            .email = email,
            .display_name = user.display_name,
            .tenant_id = is_of_tenant ? std::optional(sign_in.tenant) : std::nullopt,
            .vault_id = is_of_tenant ? "org:" + sign_in.tenant : "personal"},
        tokens, "Failed to persist Microsoft account: ",
        fmt::format("User '{}' authenticated via Microsoft 365 OAuth 2.0 PKCE (Files.ReadWrite.AppFolder scope "
                    "granted)",
            email));
}

struct Provider {
    std::string_view key;
    std::string_view name;
    std::string_view scope;
    Result<AuthAccount> (*finish)(BrowserSignIn const&, std::string const& code);
};
constexpr Provider GOOGLE {
    "google", "Google", "openid email profile https://www.googleapis.com/auth/drive.appdata", finish_google};
constexpr Provider MICROSOFT {"microsoft", "Microsoft",
    "openid email profile offline_access User.Read Files.ReadWrite.AppFolder", finish_microsoft};

Result<std::string> start(
    Provider const& provider, std::shared_ptr<BrowserSignIn> sign_in, std::string address, SignInEnded ended)
{
    sign_in->listener = TRY(pkce::bind_loopback_listener());
    sign_in->redirect_uri = pkce::loopback_redirect_uri(sign_in->listener);
    address += "?"
        + net::query_of({{"client_id", sign_in->client_id}, {"redirect_uri", sign_in->redirect_uri},
            {"response_type", "code"}, {"scope", provider.scope}, {"code_challenge", sign_in->pkce.code_challenge},
            {"code_challenge_method", sign_in->pkce.code_challenge_method}, {"state", sign_in->pkce.state}});
    address += provider.key == GOOGLE.key ? "&access_type=offline&prompt=consent" : "&response_mode=query";
    auto const listen = [&provider, sign_in, ended = std::move(ended)](std::stop_token stop) {
        auto const code = pkce::run_loopback_receiver(std::move(sign_in->listener), sign_in->pkce.state, stop);
        auto account = code ? provider.finish(*sign_in, *code) : fail(code.error());
        if (account || account.error().code != ErrorCode::Cancelled)
            ended(std::move(account));
    };
    TRY(sign_in->manager.sign_in_with_browser(std::string(provider.key), provider.name, address, listen));
    return address;
}

} // namespace

bool can_ask_google(AuthManager& manager, std::optional<std::string> const& client_id)
{
    if (!text::trim(client_id.value_or("")).empty() || oidc::google_client_secret())
        return true;
    std::string const portal = net::account_api_base_url(manager.endpoints());
    if (portal.empty()) // then the user's own registration is the only way, and its absence is what to tell
        return true;
    if (!oidc::google_client_id())
        return false;
    auto const answer = manager.client().send({.url = portal + std::string(oidc::GOOGLE_BROKER_PATH),
        .headers = {{"X-Vembra-Client", "desktop"}},
        .time_limit = std::chrono::milliseconds(1500)});
    if (!answer || !answer->is_success())
        return false;
    nlohmann::json const told = nlohmann::json::parse(answer->body, nullptr, false);
    return told.is_object() && told.value("configured", nlohmann::json()) == true;
}

Result<std::string> start_google_login(
    AuthManager& manager, std::optional<std::string> const& client_id, SignInEnded ended)
{
    auto const sign_in = std::make_shared<BrowserSignIn>(
        BrowserSignIn {manager, TRY(oidc::google_client_id(client_id)), oidc::google_client_secret()});
    return start(GOOGLE, sign_in, manager.endpoints().google_accounts + "/o/oauth2/v2/auth", std::move(ended));
}

Result<std::string> start_microsoft_login(AuthManager& manager, std::optional<std::string> const& client_id,
    std::optional<std::string> const& tenant, SignInEnded ended)
{
    bool const is_given = !text::trim(tenant.value_or("")).empty();
    auto const sign_in = std::make_shared<BrowserSignIn>(BrowserSignIn {manager,
        TRY(oidc::microsoft_client_config(client_id)), std::nullopt, is_given ? *tenant : oidc::microsoft_tenant()});
    return start(MICROSOFT, sign_in, microsoft_url(*sign_in, "authorize"), std::move(ended));
}

} // namespace vembra::auth
