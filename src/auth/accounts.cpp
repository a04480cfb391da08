#include "auth/accounts.h"

#include "base/log.h"
#include "base/text.h"
#include "net/account_portal.h"
#include "net/url.h"
#include "platform/secret_protector.h"
#include "storage/databases/care.h"
#include "storage/databases/record_rows.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/protected_settings.h"
#include "storage/vaults/vault_profiles.h"

#include <filesystem>
#include <fmt/format.h>

namespace vembra::auth::manager {

static constexpr std::string_view ACTIVE_ACCOUNT = "active_auth_account_id";
static constexpr std::string_view LOGGED_OUT = "LOGGED_OUT";
static constexpr std::string_view PORTAL_SESSION = "portal_session_token_protected_hex";

std::string_view provider_name(AuthProvider provider)
{
    return records::texts_of(provider).names[size_t(provider)];
}

Result<std::optional<AuthAccount>> load_active_auth_account(storage::Storage& storage)
{
    return storage.read_system([](storage::Connection& system) -> Result<std::optional<AuthAccount>> {
        std::string const active = TRY(storage::get_setting(system, ACTIVE_ACCOUNT)).value_or("");
        if (active == LOGGED_OUT)
            return std::nullopt;
        auto named = TRY(storage::load_first<AuthAccount>(system, nullptr, "WHERE account_id = ?1", active));
        return named ? named
                     : TRY(storage::load_first<AuthAccount>(system, nullptr, "ORDER BY last_login_at_ms DESC LIMIT 1"));
    });
}

static Result<std::optional<Bytes>> protect(storage::Storage& storage, std::optional<std::string> const& token)
{
    if (!token || text::trim(*token).empty())
        return std::nullopt;
    return TRY(storage.protector().protect(bytes_of(*token)));
}

// What the provider didn't send stays as it is.
static constexpr char STORE_TOKENS[] = R"(UPDATE auth_accounts SET
        protected_access_token = COALESCE(?2, protected_access_token),
        protected_refresh_token = COALESCE(?3, protected_refresh_token),
        id_token = COALESCE(?4, id_token),
        token_expires_at_ms = COALESCE(?5, token_expires_at_ms)
    WHERE account_id = ?1)";

// The setting keeps its row: an empty text is none.
static Result<void> end_portal_session(storage::Connection& system)
{
    if (TRY(storage::get_setting(system, PORTAL_SESSION)).value_or("").empty())
        return {};
    return storage::set_setting(system, PORTAL_SESSION, "");
}

Result<void> save_auth_account(storage::Storage& storage, AuthAccount const& account,
    std::optional<oidc::TokenResponse> const& tokens, std::optional<std::string> const& portal_session)
{
    auto const access = TRY(protect(storage, tokens ? std::optional(tokens->access_token) : std::nullopt));
    auto const refresh = TRY(protect(storage, tokens ? tokens->refresh_token : std::nullopt));
    auto const session = TRY(protect(storage, portal_session));
    return storage.write_system([&](storage::Connection& system) -> Result<void> {
        bool const is_another = TRY(storage::get_setting(system, ACTIVE_ACCOUNT)) != account.account_id;
        TRY(storage::upsert(system, VaultId(account.vault_id), account));
        TRY(system.run(STORE_TOKENS, account.account_id, access, refresh, tokens ? tokens->id_token : std::nullopt,
            account.token_expires_at_ms));
        if (session)
            TRY(storage::set_setting(system, PORTAL_SESSION, hex_encode(*session)));
        else if (is_another)
            TRY(end_portal_session(system));
        return storage::set_setting(system, ACTIVE_ACCOUNT, account.account_id);
    });
}

void note_sign_in(storage::Storage& storage, AuthAccount const& account, std::string_view summary)
{
    // Writing to a vault that isn't here would make one.
    VaultId const vault(account.vault_id);
    storage::note_audit_event(
        storage, storage::get_vault_profile(storage, vault) ? vault : VaultId::personal(), "AUTH_LOGIN", summary);
}

Result<std::string> clear_persisted_session(storage::Storage& storage)
{
    auto const account = load_active_auth_account(storage);
    auto const cleared = storage.write_system([](storage::Connection& system) -> Result<void> {
        TRY(system.run("DELETE FROM auth_accounts"));
        TRY(end_portal_session(system));
        return storage::set_setting(system, ACTIVE_ACCOUNT, LOGGED_OUT);
    });
    if (!cleared)
        return fail(cleared.error().prefixed("Failed to clear persisted SQLite auth session: "));
    storage::erase_from_system_copies(storage); // or a damaged database would be mended with the tokens
    return account && *account ? (*account)->email : "anonymous";
}

void forget_session_after_uninstall(storage::Storage& storage)
{
    std::filesystem::path const mark = storage.database_path().parent_path() / ".session_reset";
    std::error_code error;
    if (!std::filesystem::exists(mark, error) || !clear_persisted_session(storage))
        return;
    std::filesystem::remove(mark, error);
    storage::note_audit_event(storage, VaultId::personal(), "AUTH_SESSION_RESET_AFTER_UNINSTALL",
        "Cleared persisted auth session due to installer .session_reset marker");
}

std::optional<SecretBytes> load_portal_session_token(storage::Storage& storage)
{
    auto token = storage::get_protected_setting(storage, PORTAL_SESSION);
    return token && *token && text::is_valid(text_of((*token)->view())) ? std::move(*token) : std::nullopt;
}

Result<void> rename_account(storage::Storage& storage, std::string_view account_id, std::string_view display_name)
{
    TRY(storage.write_system([&](storage::Connection& system) {
        return system.run("UPDATE auth_accounts SET display_name = ?2 WHERE account_id = ?1", account_id, display_name);
    }));
    return {};
}

struct StoredToken {
    std::string account_id;
    WipedText text;
};
// The query gives an account and its sealed token. `name` is for errors.
static Result<std::optional<StoredToken>> load_token(
    storage::Storage& storage, std::string_view query, std::string_view parameter, std::string_view name)
{
    std::string account_id;
    Bytes sealed;
    TRY(storage.read_system([&](storage::Connection& system) {
        return system.each(
            query,
            [&](storage::Row const& row) {
                account_id = row.text(0);
                ByteView const blob = row.blob(1);
                sealed.assign(blob.begin(), blob.end());
            },
            parameter);
    }));
    if (sealed.empty())
        return std::nullopt;
    auto const token = storage.protector().unprotect(sealed);
    if (!token)
        return fail(token.error().prefixed(fmt::format("Failed to unprotect {}: ", name)));
    if (!text::is_valid(text_of(token->view())))
        return fail(ErrorCode::Unreadable, fmt::format("Failed to unprotect {}: it isn't UTF-8", name));
    return StoredToken {account_id, WipedText(std::string(text_of(token->view())))};
}

static bool is_of_portal(std::string_view token) // no other service knows it
{
    return token.starts_with("v1.");
}

std::optional<SecretBytes> load_portal_credential(storage::Storage& storage, std::string_view account_id)
{
    if (auto session = load_portal_session_token(storage))
        return session;
    auto const token =
        load_token(storage, "SELECT account_id, protected_access_token FROM auth_accounts WHERE account_id = ?1",
            account_id, "the portal's token");
    if (!token || !*token || !is_of_portal((*token)->text.text()))
        return std::nullopt;
    return SecretBytes(bytes_of((*token)->text.text()));
}

Result<std::optional<WipedText>> load_access_token_for_provider(storage::Storage& storage, AuthProvider provider)
{
    auto token = TRY(load_token(storage,
        "SELECT account_id, protected_access_token FROM auth_accounts WHERE provider = ?1 "
        "ORDER BY last_login_at_ms DESC LIMIT 1",
        provider_name(provider), fmt::format("access token for provider {}", provider_name(provider))));
    if (!token || is_of_portal(token->text.text()))
        return std::nullopt;
    return std::move(token->text);
}

static Result<oidc::TokenResponse> exchange_refresh_token(
    net::HttpClient& client, net::Endpoints const& endpoints, AuthProvider provider, std::string const& token)
{
    constexpr std::string_view PURPOSE = "token refresh";
    if (provider == AuthProvider::Microsoft) {
        std::string const client_id = TRY(oidc::microsoft_client_config());
        return oidc::request_tokens(client,
            fmt::format(
                "{}/{}/oauth2/v2.0/token", endpoints.microsoft_login, net::percent_encoded(oidc::microsoft_tenant())),
            net::query_of({{"client_id", client_id}, {"grant_type", "refresh_token"}, {"refresh_token", token}}),
            "Microsoft", PURPOSE, endpoints);
    }
    std::string const client_id = TRY(oidc::google_client_id());
    if (auto const secret = oidc::google_client_secret())
        return oidc::request_tokens(client, endpoints.google_tokens + "/token",
            net::query_of({{"client_id", client_id}, {"client_secret", *secret}, {"grant_type", "refresh_token"},
                {"refresh_token", token}}),
            "Google", PURPOSE, endpoints);
    return oidc::exchange_google_code_via_broker(client,
        net::account_api_base_url(endpoints) + std::string(oidc::GOOGLE_BROKER_PATH),
        {.grant_type = "refresh_token", .client_id = client_id, .refresh_token = token}, "Google token refresh failed",
        endpoints);
}

Result<WipedText> refresh_access_token(storage::Storage& storage, net::HttpClient& client,
    net::Endpoints const& endpoints, AuthProvider provider, int64_t now_ms)
{
    if (provider != AuthProvider::Google && provider != AuthProvider::Microsoft)
        return fail(ErrorCode::Invalid, "Selected sync provider does not use OAuth tokens");
    auto const stored = TRY(load_token(storage,
        "SELECT account_id, protected_refresh_token FROM auth_accounts WHERE provider = ?1 "
        "ORDER BY last_login_at_ms DESC LIMIT 1",
        provider_name(provider), fmt::format("refresh token for provider {}", provider_name(provider))));
    if (!stored)
        return fail(
            ErrorCode::NotFound, fmt::format("No refresh token stored for provider {}", provider_name(provider)));
    oidc::TokenResponse tokens = TRY(exchange_refresh_token(client, endpoints, provider, stored->text.text()));

    auto const access = TRY(protect(storage, tokens.access_token));
    auto const refresh = TRY(protect(storage, tokens.refresh_token));
    auto const kept = storage.write_system([&](storage::Connection& system) {
        return system.run(
            STORE_TOKENS, stored->account_id, access, refresh, std::nullopt, tokens.expires_at_ms(now_ms));
    });
    if (!kept)
        return fail(kept.error().prefixed("Failed to persist refreshed tokens: "));
    if (*kept == 0) // somebody signed out meanwhile
        return fail(ErrorCode::Cancelled, fmt::format("Nobody is signed in with {} any more", provider_name(provider)));
    log::info("vembra_core::auth", "OAuth access token successfully refreshed and protected.");
    return WipedText(std::move(tokens.access_token));
}

} // namespace vembra::auth::manager
