#include "auth/portal.h"

#include "auth/loopback_receiver.h"
#include "auth/pkce.h"
#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "net/account_portal.h"
#include "net/json_request.h"
#include "net/url.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::auth::portal {

using manager::AuthManager;
using records::AuthAccount;
using records::AuthProvider;
using records::field;
using Json = nlohmann::json; // writes members in the order of their names

static constexpr std::string_view TARGET = "vembra_core::auth";

records::RecordTable const& PortalEmailCodeResponse::record()
{
    using P = PortalEmailCodeResponse;
    static records::RecordTable const table("PortalEmailCodeResponse", "",
        {
            field(&P::challenge_token, "challenge_token"),
            field(&P::sent_via_email, "sent_via_email"),
            field(&P::dev_preview_otp, "dev_preview_otp"),
        });
    return table;
}

namespace {

struct PortalAuthJsonResponse {
    std::optional<bool> authenticated;
    std::optional<std::string> email;
    std::optional<std::string> customer_id;
    std::optional<std::string> session_token;
    std::optional<PortalReturnedProfile> profile;
    std::optional<std::string> error;

    static records::RecordTable const& record()
    {
        using P = PortalAuthJsonResponse;
        static records::RecordTable const table("PortalAuthJsonResponse", "",
            {
                field(&P::authenticated, "authenticated"),
                field(&P::email, "email"),
                field(&P::customer_id, "customer_id"),
                field(&P::session_token, "session_token"),
                field(&P::profile, "profile"),
                field(&P::error, "error"),
            });
        return table;
    }
};

struct PortalMagicLinkApiResp {
    std::optional<std::string> challenge_token;
    std::optional<bool> sent_via_email;
    std::optional<std::string> dev_preview_otp;
    std::optional<std::string> error;

    static records::RecordTable const& record()
    {
        using P = PortalMagicLinkApiResp;
        static records::RecordTable const table("PortalMagicLinkApiResp", "",
            {
                field(&P::challenge_token, "challenge_token"),
                field(&P::sent_via_email, "sent_via_email"),
                field(&P::dev_preview_otp, "dev_preview_otp"),
                field(&P::error, "error"),
            });
        return table;
    }
};

// One question to the portal. The texts are for its errors.
struct Question {
    std::string_view path;
    Json body;
    std::string_view refused; // "Invalid email or password"
    std::string_view unreadable; // "Invalid portal login response: "
    std::string_view rejected; // "Sign in rejected"
    std::string_view unsent = "Failed to reach Vembra Account Portal: ";
};

std::string portal_error_text(int status, std::string_view body, std::string_view context)
{
    Json const json = net::parse_json(body);
    if (json.is_object() && json.contains("error") && json["error"].is_string())
        return json["error"];
    return fmt::format("{} (HTTP {})", context, status);
}

Result<net::HttpResponse> post(AuthManager& manager, std::string const& portal, std::string_view path, Json const& body,
    std::string_view session = {})
{
    if (portal.empty())
        return fail(ErrorCode::NotFound, "No account portal is configured");
    // Passwords and codes follow no redirect.
    net::HttpRequest request {.url = portal + std::string(path),
        .method = "POST",
        .headers = {{"Content-Type", "application/json", true}, {"X-Vembra-Client", "desktop"}},
        .body = body.dump(-1, ' ', false, Json::error_handler_t::replace),
        .time_limit = std::chrono::seconds(15)};
    if (!session.empty())
        request.headers.push_back({"Authorization", "Bearer " + std::string(session), true});
    return manager.client().send(request);
}

template <typename Answer> Result<Answer> ask(AuthManager& manager, std::string const& portal, Question const& question)
{
    auto const response = post(manager, portal, question.path, question.body);
    if (!response)
        return fail(response.error().prefixed(question.unsent));
    if (!response->is_success())
        return fail(portal_error_text(response->status, response->body, question.refused));
    auto answer = records::deserialize<Answer>(response->body);
    if (!answer)
        return fail(answer.error().prefixed(question.unreadable));
    return answer;
}

Result<PortalAuthJsonResponse> ask_to_sign_in(AuthManager& manager, std::string const& portal, Question const& question)
{
    auto answer = TRY(ask<PortalAuthJsonResponse>(manager, portal, question));
    if (!answer.authenticated.value_or(false))
        return fail(answer.error.value_or(std::string(question.rejected)));
    return answer;
}

std::string normal_email(std::string_view typed)
{
    return text::lower(text::trim(typed));
}

std::optional<std::string> unless_blank(std::optional<std::string> const& value)
{
    std::string_view const text = text::trim(value ? *value : std::string_view());
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

std::string_view display_name_of(AuthProvider provider)
{
    return provider == AuthProvider::Google   ? "Google"
        : provider == AuthProvider::Microsoft ? "Microsoft"
                                              : "EmailMagicLink";
}

// Only the portal's answer says who it is; whatever came through the browser may be anybody's choice.
Result<AuthAccount> persist_portal_session(AuthManager& manager, AuthProvider provider,
    PortalAuthJsonResponse const& answer, std::string_view email, std::optional<std::string> const& display_name)
{
    int64_t const now = manager.clock().now_ms();
    std::string const address = normal_email(email);
    auto const name = unless_blank(display_name);
    AuthAccount const account {.account_id = unless_blank(answer.customer_id).value_or("portal:" + address),
        .provider = provider,
        .email = address,
        .display_name = name || !answer.profile ? name : unless_blank(answer.profile->full_name),
        .created_at_ms = now,
        .last_login_at_ms = now};
    storage::Storage& storage = manager.storage();
    if (auto const saved = manager::save_auth_account(storage, account, {}, unless_blank(answer.session_token)); !saved)
        return fail(saved.error().prefixed("Failed to persist portal account: "));
    seed_personal_profile(manager, answer.profile, account.display_name);
    storage::note_audit_event(storage, VaultId::personal(), "AUTH_PORTAL_LOGIN",
        fmt::format("Authenticated unified Vembra account {} via {}", address, display_name_of(provider)));
    return account;
}

} // namespace

Result<AuthAccount> login_with_password(AuthManager& manager, std::string_view email, std::string_view password)
{
    std::string const address = normal_email(email);
    auto const answer = TRY(ask_to_sign_in(manager, net::account_api_base_url(manager.endpoints()),
        {"/api/account/auth/login", {{"email", address}, {"password", password}}, "Invalid email or password",
            "Invalid portal login response: ", "Sign in rejected"}));
    return persist_portal_session(manager, AuthProvider::EmailMagicLink, answer, answer.email.value_or(address), {});
}

Result<AuthAccount> register_with_password(AuthManager& manager, std::string_view email, std::string_view password,
    std::string_view full_name, std::string_view challenge_token, std::string_view otp)
{
    std::string const address(text::trim(email));
    std::string const name(text::trim(full_name));
    std::string const portal = net::account_api_base_url(manager.endpoints());
    auto const answer = TRY(ask_to_sign_in(manager, portal,
        {"/api/account/auth/register",
            {{"email", address}, {"password", password}, {"fullName", name},
                {"challengeToken", text::trim(challenge_token)}, {"otp", text::trim(otp)}},
            "Registration failed", "Invalid portal registration response: ", "Registration rejected"}));
    // Some portals take the password only from somebody who is signed in. Those that have it already answer 400.
    if (auto const session = unless_blank(answer.session_token); session && !password.empty()) {
        constexpr std::string_view PATH = "/api/account/auth/password";
        auto const set =
            post(manager, portal, PATH, {{"newPassword", password}, {"revokeOtherSessions", false}}, *session);
        if (!set)
            log::warn(TARGET, "Follow-up {} request failed during registration: {}", PATH, set.error().message);
        else if (!set->is_success() && set->status != 400)
            log::warn(TARGET, "Unexpected status from follow-up {} during registration: {}", PATH, set->status);
    }
    return persist_portal_session(manager, AuthProvider::EmailMagicLink, answer, answer.email.value_or(address), name);
}

Result<PortalEmailCodeResponse> request_email_code(AuthManager& manager, std::string_view email)
{
    std::string const address = normal_email(email);
    if (!text::contains(address, '@'))
        return fail(ErrorCode::Invalid, "Please enter a valid email address.");
    auto answer = TRY(ask<PortalMagicLinkApiResp>(manager, net::account_api_base_url(manager.endpoints()),
        {"/api/account/auth/magic-link", {{"email", address}}, "Failed to send verification code",
            "Invalid response from Account Portal: ", {}}));
    if (answer.challenge_token.value_or("").empty())
        return fail(answer.error.value_or("Missing challenge token"));
    return PortalEmailCodeResponse {
        *answer.challenge_token, answer.sent_via_email.value_or(false), std::move(answer.dev_preview_otp)};
}

Result<AuthAccount> verify_portal_email_code(
    AuthManager& manager, std::string_view email, std::string_view challenge_token, std::string_view otp)
{
    std::string const address = normal_email(email);
    auto const answer = TRY(ask_to_sign_in(manager, net::account_api_base_url(manager.endpoints()),
        {"/api/account/auth/verify-magic-link",
            {{"challengeToken", text::trim(challenge_token)}, {"email", address}, {"otp", text::trim(otp)}},
            "Invalid or expired verification code",
            "Invalid portal verification response: ", "Verification rejected"}));
    return persist_portal_session(manager, AuthProvider::EmailMagicLink, answer, answer.email.value_or(address), {});
}

// What the portal gives for a code that came back through the browser.
static Result<AuthAccount> exchange_portal_oauth_code(AuthManager& manager, std::string_view code,
    std::string_view state, manager::PendingPortalOAuth const& sign_in, std::string_view provider,
    std::optional<std::string> const& display_name)
{
    auto const answer = TRY(ask_to_sign_in(manager, sign_in.portal_base_url,
        {"/api/account/auth/oauth/desktop-code",
            {{"code", code}, {"codeVerifier", sign_in.code_verifier}, {"desktopState", state}},
            "Portal OAuth PKCE code exchange failed", "Invalid JSON from portal OAuth code exchange: ",
            "Portal OAuth code exchange rejected", "Failed to exchange portal OAuth PKCE code: "}));
    if (!text::contains(answer.email.value_or(""), '@'))
        return fail("OAuth code exchange missing verified email");
    bool const is_microsoft = text::ascii_lower(text::trim(provider)) == "microsoft";
    auto account = TRY(persist_portal_session(
        manager, is_microsoft ? AuthProvider::Microsoft : AuthProvider::Google, answer, *answer.email, display_name));
    *sign_in.completed = true;
    return account;
}

namespace {
struct PortalSignIn {
    AuthManager& manager;
    std::string state = hex_encode(SecretBytes::random(32).view());
    manager::PendingPortalOAuth pending {};
    pkce::LoopbackListener listener {};
};

std::optional<std::string> parameter(pkce::CallbackParameters const& parameters, std::string_view name)
{
    auto const found = parameters.find(name);
    return found == parameters.end() ? std::nullopt : std::optional(found->second);
}

Result<AuthAccount> complete_with(PortalSignIn const& sign_in, pkce::CallbackParameters const& brought)
{
    AuthManager& manager = sign_in.manager;
    auto const state = parameter(brought, "desktop_state");
    if (!state)
        return fail("OAuth callback missing desktop_state parameter");
    if (SecretBytes(bytes_of(*state)) != bytes_of(sign_in.state))
        return fail("OAuth desktop_state mismatch; rejecting callback.");
    if (auto const error = parameter(brought, "error"))
        return fail("OAuth sign-in error: " + *error);
    if (unless_blank(parameter(brought, "token")))
        return fail("OAuth callback rejected: raw bearer token in loopback GET query is forbidden; expected single-use "
                    "PKCE authorization code");
    auto const code = unless_blank(parameter(brought, "code"));
    if (!code)
        return fail("OAuth callback missing single-use authorization code");
    if (!manager.take_pending(sign_in.state)) { // the program's own link was quicker, and tells how it ends
        auto const account = manager::load_active_auth_account(manager.storage());
        if (*sign_in.pending.completed && account && *account)
            return **account;
        return fail(ErrorCode::Cancelled, "The sign-in goes on elsewhere");
    }
    return exchange_portal_oauth_code(manager, *code, sign_in.state, sign_in.pending,
        parameter(brought, "provider").value_or(sign_in.pending.provider), parameter(brought, "name"));
}

Result<AuthAccount> complete_portal_loopback_sign_in(PortalSignIn& sign_in, std::stop_token stop)
{
    std::string const web_site = net::parse_url(sign_in.pending.portal_base_url).value_or(net::Url()).host;
    AuthAccount account;
    auto const complete = [&](pkce::CallbackParameters const& brought) -> Result<void> {
        account = TRY(complete_with(sign_in, brought));
        return {};
    };
    TRY(pkce::receive_loopback_parameters(std::move(sign_in.listener), web_site, complete, std::move(stop)));
    return account;
}
} // namespace

Result<std::string> start_portal_oauth_login(
    AuthManager& manager, std::string_view provider, std::function<void(Result<AuthAccount>)> ended)
{
    std::string const name = text::lower(text::trim(provider));
    if (!is_one_of(name, {"google", "microsoft"}))
        return fail(ErrorCode::Invalid, "Unsupported OAuth provider. Use 'google' or 'microsoft'.");
    pkce::PkcePair const pkce = pkce::generate_pkce_pair();
    auto const sign_in = std::make_shared<PortalSignIn>(PortalSignIn {manager});
    sign_in->pending = {.code_verifier = pkce.code_verifier,
        .portal_base_url = TRY(
            net::validate_account_api_base_url(net::account_api_base_url(manager.endpoints()), manager.endpoints())),
        .provider = name};
    sign_in->listener = TRY(pkce::bind_ephemeral_loopback_listener());
    std::string const address = fmt::format("{}/api/account/auth/oauth/{}?{}", sign_in->pending.portal_base_url, name,
        net::query_of({{"desktop_port", std::to_string(sign_in->listener.port)}, {"desktop_state", sign_in->state},
            {"code_challenge", pkce.code_challenge}, {"code_challenge_method", pkce.code_challenge_method}}));

    manager.add_pending(sign_in->state, sign_in->pending);
    auto const listen = [sign_in, ended = std::move(ended)](std::stop_token stop) {
        auto account = complete_portal_loopback_sign_in(*sign_in, stop);
        bool const is_given_up = !account && account.error().code == ErrorCode::Cancelled;
        if (!is_given_up && (account || !*sign_in->pending.completed))
            ended(std::move(account));
    };
    auto const opened =
        manager.sign_in_with_browser("portal_" + name, name == "microsoft" ? "Microsoft" : "Google", address, listen);
    if (!opened) {
        manager.take_pending(sign_in->state);
        return fail(opened.error());
    }
    return address;
}

Result<AuthAccount> complete_portal_deep_link(AuthManager& manager, CallbackLink const& link)
{
    bool const is_error = link.error || link.error_description;
    auto const code = unless_blank(link.code);
    auto const state = unless_blank(link.state);
    if (!code && !is_error)
        return fail("OAuth callback deep link missing 'code' authorization parameter");
    if (!state)
        return fail("OAuth callback deep link missing 'state' CSRF parameter");
    auto const sign_in = manager.take_pending(*state);
    if (!sign_in)
        return fail("OAuth callback state is unknown, expired, or already consumed; please restart sign-in.");
    if (is_error) // any web page can open a link, and say in it what it likes
        return fail("OAuth sign-in error: " + (link.error_description ? *link.error_description : *link.error));
    return exchange_portal_oauth_code(
        manager, *code, *state, *sign_in, link.provider.value_or(sign_in->provider), std::nullopt);
}

} // namespace vembra::auth::portal
