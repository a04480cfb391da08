#include "auth/email_sign_in.h"

#include "auth/pkce.h"
#include "base/identifiers.h"
#include "base/lists.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "net/url.h"
#include "platform/data_folders.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "storage/databases/record_rows.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>

namespace vembra::auth::portal {

using manager::AuthManager;
using records::AuthAccount;
using records::field;

records::RecordTable const& EmailChallengeResponse::record()
{
    using E = EmailChallengeResponse;
    static records::RecordTable const table("EmailChallengeResponse", "",
        {
            field(&E::challenge_id, "challenge_id"),
            field(&E::email, "email"),
            field(&E::expires_at_ms, "expires_at_ms"),
        });
    return table;
}

namespace {

struct Challenge {
    std::string challenge_id;
    std::string email;
    std::string code_hash;
    std::string token_hash;
    int64_t attempts = 0;
    int64_t max_attempts = 5;
    int64_t expires_at_ms = 0;
    bool verified = false;
    int64_t created_at_ms = 0;

    static records::RecordTable const& record()
    {
        using C = Challenge;
        static records::RecordTable const table("Challenge", "email_verification_challenges",
            {
                field(&C::challenge_id, "challenge_id"),
                field(&C::email, "email"),
                field(&C::code_hash, "code_hash"),
                field(&C::token_hash, "token_hash"),
                field(&C::attempts, "attempts"),
                field(&C::max_attempts, "max_attempts"),
                field(&C::expires_at_ms, "expires_at_ms"),
                field(&C::verified, "verified"),
                field(&C::created_at_ms, "created_at_ms"),
            });
        return table;
    }
};

struct ResendEmailRequest {
    std::string from;
    std::vector<std::string> to;
    std::string subject;
    std::string html;

    static records::RecordTable const& record()
    {
        using R = ResendEmailRequest;
        static records::RecordTable const table("ResendEmailRequest", "",
            {field(&R::from, "from"), field(&R::to, "to"), field(&R::subject, "subject"), field(&R::html, "html")});
        return table;
    }
};

struct ResendEmailResponse {
    std::optional<std::string> id;

    static records::RecordTable const& record()
    {
        static records::RecordTable const table("ResendEmailResponse", "", {field(&ResendEmailResponse::id, "id")});
        return table;
    }
};

// For whom the program was built without a mailbox of its own, the service lends its own one.
constexpr std::string_view SENDER = "Vembra Security <onboarding@resend.dev>";
constexpr std::string_view FALLBACK_SENDER = "Vembra <onboarding@resend.dev>";

bool is_api_key(std::string_view field)
{
    return field.starts_with("re_") && field.size() > 9
        && std::ranges::all_of(field, [](char c) { return text::is_ascii_letter_or_digit(c) || c == '-' || c == '_'; });
}

// In a list that the user has exported or written: a key may stand behind its name.
std::optional<std::string> api_key_in(std::string_view file)
{
    for (std::string_view const line : text::lines(file)) {
        if (text::trim(line).starts_with('#'))
            continue;
        for (std::string_view const field :
            text::runs_of(line, [](char32_t c) { return c != ',' && c != ';' && !text::is_white_space(c); })) {
            if (is_api_key(field))
                return std::string(field);
        }
    }
    return std::nullopt;
}

bool may_hold_api_key(std::string_view name)
{
    return name == "resend_api_key.txt" || (name.starts_with("api-keys") && name.ends_with(".csv"))
        || (text::contains(name, "resend") && text::ends_with_any(name, {".txt", ".csv"}));
}

// Only the user's own data has key files beside it.
Result<std::string> resolve_email_api_key(storage::Storage& storage)
{
    if (std::string_view const key = platform::environment("RESEND_API_KEY"); !key.empty())
        return std::string(key);
    auto const data = platform::local_data_folder();
    std::error_code error;
    bool const is_default =
        data && std::filesystem::equivalent(storage.database_path().parent_path(), *data / "Vembra", error);
    std::filesystem::directory_iterator files;
    if (is_default)
        files = std::filesystem::directory_iterator(*data / "Vembra" / "keys", error);
    for (; !error && files != std::filesystem::directory_iterator(); files.increment(error)) {
        if (!may_hold_api_key(text::ascii_lower(files->path().filename().native())))
            continue;
        auto const file = platform::read_file(files->path());
        if (auto key = file && *file ? api_key_in(text_of(**file)) : std::nullopt)
            return std::move(*key);
    }
    return fail(ErrorCode::NotFound, "RESEND_API_KEY is not configured");
}

std::string configured(char const* variable, std::string_view otherwise)
{
    std::string_view const value = platform::environment(variable);
    return std::string(value.empty() ? otherwise : value);
}

// The page on the web that takes the same link; empty without a web site.
std::string web_link(AuthManager& manager, MagicLinkParams const& challenge)
{
    auto const verify_page = [](std::string_view site) {
        site = text::trim_end_chars(site, "/");
        return site.empty() ? std::string() : std::string(site) + "/auth/verify";
    };
    std::string base(text::trim_end_chars(platform::environment("MAGIC_LINK_REDIRECT_URL"), "/"));
    if (base.empty())
        base = verify_page(platform::environment("PUBLIC_DOMAIN"));
    if (base.empty())
        base = verify_page(manager.endpoints().account_portal);
    if (base.empty())
        return base;
    return base + (text::contains(base, '?') ? "&" : "?")
        + net::query_of(
            {{"challenge", challenge.challenge_id}, {"token", challenge.token}, {"email", challenge.email}});
}

// Insertions: the code, the link to this program, the link to the web.
constexpr std::string_view MAIL = R"html(<!DOCTYPE html>
<html lang="en">
<head><meta charset="utf-8"><title>Your Vembra Verification Code</title></head>
<body style="margin: 0; padding: 24px; background: #090d16; color: #f1f5f9;
  font-family: -apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, Helvetica, Arial, sans-serif">
<div style="max-width: 520px; margin: 0 auto; padding: 32px; background: #0f172a; border-radius: 12px;
  border: 1px solid rgba(56, 189, 248, 0.2); box-shadow: 0 8px 32px rgba(0,0,0,0.4)">
<div style="font-size: 20px; font-weight: 700; color: #38bdf8">
<span style="font-size: 24px">&#x1F6E1;&#xFE0F;</span> Vembra Security</div>
<h2 style="font-size: 20px; font-weight: 600; color: #f8fafc">Sign in to Vembra</h2>
<p style="font-size: 14px; color: #94a3b8">Use the one-time 6-digit verification code below to authenticate into your
peravinth Vembra workstream vault:</p>
<div style="padding: 16px; background: #1e293b; border: 1px dashed #38bdf8; border-radius: 8px; text-align: center;
  font-family: Consolas, 'Courier New', monospace; font-size: 36px; font-weight: 700; letter-spacing: 8px;
  color: #38bdf8">{}</div>
<p style="font-size: 14px; color: #94a3b8">Or open directly in the desktop app with one click:</p>
<p style="text-align: center"><a href="{}" style="display: inline-block; padding: 12px 28px; border-radius: 8px;
  background: linear-gradient(135deg, #0284c7, #06b6d4); color: #ffffff; text-decoration: none">Open Vembra
Desktop</a></p>
<p style="padding-top: 16px; border-top: 1px solid #1e293b; font-size: 12px; color: #64748b">If you did not request this
verification code, you can safely ignore this email. This link and code expire in 15 minutes.{}</p>
</div>
</body>
</html>
)html";

// Gives what the service calls the mail.
Result<std::string> send(AuthManager& manager, std::string const& key, ResendEmailRequest mail)
{
    std::string const sender = configured("SENDER_EMAIL", SENDER);
    std::string const fallback = configured("FALLBACK_SENDER_EMAIL", FALLBACK_SENDER);
    auto const post = [&](std::string const& from) {
        mail.from = from;
        return manager.client().send({.url = manager.endpoints().email_service + "/emails",
            .method = "POST",
            .headers = {{"Authorization", "Bearer " + key, true}, {"Content-Type", "application/json"}},
            .body = records::serialize(mail),
            .time_limit = std::chrono::seconds(15)});
    };
    auto const name_of = [](net::HttpResponse const& answer, std::string_view otherwise) {
        auto const read = records::deserialize<ResendEmailResponse>(answer.body);
        return read && read->id ? *read->id : std::string(otherwise);
    };
    auto const first = post(sender);
    if (!first)
        return fail(first.error().prefixed("Failed to connect to Resend API: "));
    if (first->is_success())
        return name_of(*first, "sent");
    if (sender == fallback)
        return fail(fmt::format("Resend email dispatch error ({}): {}", net::status_text(first->status), first->body));
    auto const second = post(fallback);
    if (!second)
        return fail(second.error().prefixed("Resend fallback network error: "));
    if (second->is_success())
        return name_of(*second, "sent_fallback");
    return fail(fmt::format("Resend fallback failed ({}): {}", net::status_text(second->status), second->body));
}

std::string six_digits()
{
    SecretBytes const random = SecretBytes::random(4);
    uint32_t const number = uint32_t(random.data()[0]) | uint32_t(random.data()[1]) << 8
        | uint32_t(random.data()[2]) << 16 | uint32_t(random.data()[3]) << 24;
    return std::to_string(number % 900'000 + 100'000);
}

} // namespace

bool can_send_email(storage::Storage& storage)
{
    return resolve_email_api_key(storage).has_value();
}

Result<EmailChallengeResponse> send_magic_link_email(AuthManager& manager, std::string_view email)
{
    constexpr int64_t LIFETIME_MS = 15 * MINUTE_MS;
    storage::Storage& storage = manager.storage();
    int64_t const now = manager.clock().now_ms();
    std::string const code = six_digits();
    std::string identifier = random_uuid();
    std::erase(identifier, '-');
    MagicLinkParams const link {"chl_" + identifier, pkce::base64url_encode(SecretBytes::random(32).view()),
        text::ascii_lower(text::trim(email))};
    ChallengeSalt salt;
    std::ranges::copy(SecretBytes::random(salt.size()).view(), salt.begin());

    Challenge const challenge {.challenge_id = link.challenge_id,
        .email = link.email,
        .code_hash = magic_link_secret_hash(code, salt),
        .token_hash = magic_link_secret_hash(link.token, salt),
        .expires_at_ms = now + LIFETIME_MS,
        .created_at_ms = now};
    auto const stored = storage.write_system(
        [&](storage::Connection& system) { return storage::upsert(system, VaultId::personal(), challenge); });
    if (!stored)
        return fail(stored.error().prefixed("Failed to store verification challenge: "));

    std::string const key = TRY(resolve_email_api_key(storage));
    std::string const own_link = "vembra://auth/verify?"
        + net::query_of({{"token", link.token}, {"email", link.email}, {"challenge", link.challenge_id}});
    std::string const on_web = web_link(manager, link);
    std::string const footer = on_web.empty() ? ""
                                              : fmt::format("<br>Web portal: <a href=\"{}\">{}</a>", on_web,
                                                  net::parse_url(on_web).value_or(net::Url()).host);
    auto const sent = send(manager, key,
        {.to = {link.email},
            .subject = "Your Vembra Verification Code: " + code,
            .html = fmt::format(MAIL, code, own_link, footer)});
    if (!sent) {
        storage::note_audit_event(storage, VaultId::personal(), "AUTH_MAGIC_LINK_DELIVERY_FAILED",
            fmt::format("Verification challenge '{}' failed email delivery for '{}': {}", link.challenge_id, link.email,
                sent.error().message));
        return fail(sent.error().prefixed("Failed to send verification email: "));
    }
    storage::note_audit_event(storage, VaultId::personal(), "AUTH_MAGIC_LINK_REQUESTED",
        fmt::format("Verification challenge '{}' issued for email '{}' (Resend email id: {})", link.challenge_id,
            link.email, *sent));
    return EmailChallengeResponse {link.challenge_id, link.email, challenge.expires_at_ms};
}

static Result<std::optional<Challenge>> load_challenge(
    storage::Storage& storage, std::string_view conditions, std::string_view value)
{
    return storage.read_system([&](storage::Connection& system) {
        return storage::load_first<Challenge>(system, nullptr, conditions, value);
    });
}

Result<AuthAccount> verify_email_challenge(
    AuthManager& manager, std::string_view challenge_id, std::string_view token_or_code)
{
    std::lock_guard const one_at_a_time(manager.verification());
    storage::Storage& storage = manager.storage();
    int64_t const now = manager.clock().now_ms();
    auto const found = load_challenge(storage, "WHERE challenge_id = ?1", challenge_id);
    if (!found)
        return fail(found.error().prefixed("Failed to fetch challenge: "));
    if (!*found)
        return fail(ErrorCode::NotFound, fmt::format("Verification challenge '{}' not found", challenge_id));
    Challenge const& challenge = **found;
    int64_t const most = std::max<int64_t>(challenge.max_attempts, 1);
    Error const exhausted(fmt::format("Maximum verification attempts ({}) exceeded", most));
    if (challenge.verified)
        return fail("Challenge has already been consumed");
    if (challenge.expires_at_ms < now)
        return fail("Verification challenge has expired");
    if (challenge.attempts >= most)
        return fail(exhausted);

    // The attempt counts before anybody learns whether it was right.
    auto const attempts = storage.write_system([&](storage::Connection& system) -> Result<int64_t> {
        TRY(system.run(
            "UPDATE email_verification_challenges SET attempts = MAX(attempts, 0) + 1 WHERE challenge_id = ?1",
            challenge_id));
        return system.one<int64_t>(
            "SELECT attempts FROM email_verification_challenges WHERE challenge_id = ?1", challenge_id);
    });
    if (!attempts)
        return fail(attempts.error().prefixed("Failed to advance verification attempt counter: "));
    if (*attempts > most)
        return fail(exhausted);
    std::string_view const secret = text::trim(token_or_code);
    if (secret.empty()
        || (!matches_secret_hash(secret, challenge.code_hash) && !matches_secret_hash(secret, challenge.token_hash)))
        return fail("Invalid verification code or magic link token");

    // Another program may have consumed it in between.
    auto const consumed = storage.write_system([&](storage::Connection& system) {
        return system.run(
            "UPDATE email_verification_challenges SET verified = 1 WHERE challenge_id = ?1 AND verified = 0",
            challenge_id);
    });
    if (!consumed)
        return fail(consumed.error().prefixed("Failed to mark challenge verified: "));
    if (*consumed == 0)
        return fail("Challenge has already been consumed");
    AuthAccount const account {.account_id = "email:" + crypto::blake3_hex(bytes_of(challenge.email)),
        .email = challenge.email,
        .display_name = challenge.email,
        .created_at_ms = now,
        .last_login_at_ms = now};
    if (auto const saved = manager::save_auth_account(storage, account); !saved)
        return fail(saved.error().prefixed("Failed to store auth account: "));
    storage::note_audit_event(storage, VaultId::personal(), "AUTH_LOGIN",
        fmt::format("User '{}' successfully authenticated via passwordless email challenge", challenge.email));
    return account;
}

Result<MagicLinkParams> parse_verify_deep_link(std::string_view link)
{
    std::string const address(text::trim(link));
    auto const url = net::parse_url(address);
    if (!url)
        return fail(ErrorCode::Invalid, "Invalid deep link URL: it can't be read");
    if (url->scheme != "vembra")
        return fail(ErrorCode::Invalid, fmt::format("Invalid URI scheme '{}'; expected 'vembra'", url->scheme));
    bool const is_verify = (url->host == "auth" && url->path == "/verify")
        || (url->host.empty() && url->path == "/auth/verify") || url->host == "verify";
    if (!is_verify)
        return fail(
            ErrorCode::Invalid, fmt::format("Unsupported deep link route: host='{}', path='{}'", url->host, url->path));
    MagicLinkParams params;
    size_t const begin = std::min(address.find('?'), address.size());
    std::string_view const query = std::string_view(address).substr(begin, address.find('#', begin) - begin);
    for (std::string_view const piece : text::split(text::trim_start_chars(query, "?"), "&")) {
        size_t const end = std::min(piece.find('='), piece.size());
        std::string const name = net::form_decoded(piece.substr(0, end));
        std::string value = net::form_decoded(piece.substr(std::min(end + 1, piece.size())));
        if (is_one_of(name, {"challenge", "challenge_id", "id"}))
            params.challenge_id = std::move(value);
        else if (is_one_of(name, {"token", "code", "otp"}))
            params.token = std::move(value);
        else if (is_one_of(name, {"email", "mail"}))
            params.email = std::move(value);
    }
    if (params.token.empty())
        return fail(ErrorCode::Invalid, "Missing token or code parameter in deep link");
    if (params.email.empty())
        return fail(ErrorCode::Invalid, "Missing email parameter in deep link");
    return params;
}

Result<AuthAccount> verify_email_link(AuthManager& manager, std::string_view link)
{
    MagicLinkParams const params = TRY(parse_verify_deep_link(link));
    if (!params.challenge_id.empty())
        return verify_email_challenge(manager, params.challenge_id, params.token);
    auto const found =
        load_challenge(manager.storage(), "WHERE email = ?1 AND verified = 0 ORDER BY created_at_ms DESC LIMIT 1",
            text::ascii_lower(text::trim(params.email)));
    if (!found)
        return fail(found.error().prefixed("Database error searching challenge: "));
    if (!*found)
        return fail(
            ErrorCode::NotFound, fmt::format("No active verification challenge found for email '{}'", params.email));
    return verify_email_challenge(manager, (*found)->challenge_id, params.token);
}

static crypto::Digest mac_of(std::string_view secret, ByteView salt)
{
    SecretBytes const key = crypto::derive_key(crypto::labels::EMAIL_CHALLENGE, salt);
    return crypto::Blake3::keyed(key.view()).update(secret).finish();
}

std::string magic_link_secret_hash(std::string_view secret, ChallengeSalt const& salt)
{
    return fmt::format("v2:{}:{}", hex_encode(salt), hex_encode(mac_of(secret, salt)));
}

bool matches_secret_hash(std::string_view secret, std::string_view stored)
{
    if (!stored.starts_with("v2:"))
        return false;
    stored.remove_prefix(3);
    size_t const end = std::min(stored.find(':'), stored.size());
    auto const salt = hex_decode(stored.substr(0, end));
    auto const mac = hex_decode(stored.substr(std::min(end + 1, stored.size())));
    return salt && mac && salt->size() == sizeof(ChallengeSalt) && SecretBytes(mac_of(secret, *salt)) == *mac;
}

} // namespace vembra::auth::portal
