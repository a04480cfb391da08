#include "connectors/credentials.h"

#include "base/lists.h"
#include "base/text.h"
#include "net/url.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/protected_settings.h"

namespace vembra::connectors {

ConnectorOAuthBundle::~ConnectorOAuthBundle()
{
    wipe(access_token);
    if (refresh_token)
        wipe(*refresh_token);
}

records::RecordTable const& ConnectorOAuthBundle::record()
{
    using B = ConnectorOAuthBundle;
    using records::field;
    static records::RecordTable const table("ConnectorOAuthBundle", "",
        {field(&B::access_token, "access_token"), field(&B::refresh_token, "refresh_token"),
            field(&B::expires_at_unix, "expires_at_unix"), field(&B::expires_in, "expires_in"),
            field(&B::workspace_url, "workspace_url").or_read_as("siteUrl"),
            field(&B::workspace_name, "workspace_name"), field(&B::cloud_id, "cloud_id")});
    return table;
}

void ConnectorOAuthBundle::settle_expiry(Clock const& clock)
{
    if (!expires_at_unix && expires_in.value_or(0) > 0)
        expires_at_unix = clock.now_ms() / SECOND_MS + *expires_in;
}

static std::string setting_of(ConnectorKind kind)
{
    return "connector_secret_v1:" + std::string(names_of(kind).variant);
}

Result<void> store_connector_secret(storage::Storage& storage, ConnectorKind kind, std::string_view secret)
{
    if (auto stored = storage::set_protected_setting(storage, setting_of(kind), bytes_of(text::trim(secret))); !stored)
        return fail(std::move(stored).error().prefixed("Persist connector secret: "));
    return {};
}

Result<void> forget_connector_secret(storage::Storage& storage, ConnectorKind kind)
{
    if (auto cleared = storage::set_setting(storage, setting_of(kind), ""); !cleared)
        return fail(std::move(cleared).error().prefixed("Clear connector secret: "));
    return {};
}

Result<std::optional<ConnectorOAuthBundle>> load_oauth_bundle(storage::Storage& storage, ConnectorKind kind)
{
    auto const stored = TRY(storage::get_setting(storage, setting_of(kind)));
    if (!stored || text::trim(*stored).empty())
        return std::nullopt;
    auto const secret = TRY(storage::get_protected_setting(storage, setting_of(kind)));
    std::string_view const text = secret ? text::trim(text_of(secret->view())) : std::string_view();
    if (text.empty())
        return std::nullopt;
    if (text.starts_with('{')) {
        auto bundle = records::deserialize<ConnectorOAuthBundle>(text);
        if (!bundle || text::trim(bundle->access_token).empty())
            return std::nullopt; // the whole text would be sent as a token, and may hold others
        bundle->settle_expiry(storage.clock());
        return std::move(*bundle);
    }
    ConnectorOAuthBundle bundle;
    bundle.access_token = text;
    return bundle;
}

static constexpr std::string_view CLIPPER_SETTING = "mv3_clipper_pairing_token_v1";

Result<std::string> pair_clipper(storage::Storage& storage)
{
    std::string const token = hex_encode(SecretBytes::random(32).view());
    if (auto stored = storage::set_protected_setting(storage, CLIPPER_SETTING, bytes_of(token)); !stored)
        return fail(std::move(stored).error().prefixed("Persist MV3 clipper token: "));
    return token;
}

Result<std::optional<SecretBytes>> clipper_token(storage::Storage& storage)
{
    auto const stored = TRY(storage::get_setting(storage, CLIPPER_SETTING));
    if (!stored || text::trim(*stored).empty())
        return std::nullopt;
    return storage::get_protected_setting(storage, CLIPPER_SETTING);
}

Result<std::pair<std::string, std::string>> parse_github_repo(std::string_view typed)
{
    constexpr size_t LONGEST = 100;
    typed = text::trim(typed);
    size_t const slash = typed.find('/');
    if (slash == typed.npos)
        return fail(ErrorCode::Invalid, "GitHub repository must be in 'owner/repo' format");
    auto const is_name = [](std::string_view part) {
        return !part.empty() && part != "." && !text::contains(part, "..") && part.size() <= LONGEST
            && std::ranges::all_of(part,
                [](char c) { return text::is_ascii_letter_or_digit(c) || is_one_of(c, std::string_view("-._")); });
    };
    std::string_view const owner = typed.substr(0, slash), repository = typed.substr(slash + 1);
    if (!is_name(owner) || !is_name(repository))
        return fail(ErrorCode::Invalid, "Invalid GitHub 'owner/repo' identifier");
    return std::pair(std::string(owner), std::string(repository));
}

Result<std::string> validate_jira_workspace_url(std::string_view typed)
{
    std::string const address(text::trim_end_chars(text::trim(typed), "/"));
    auto const url = net::parse_url(address);
    if (!url)
        return fail(ErrorCode::Invalid, "Invalid Jira site URL: it is no address");
    if (url->scheme != "https")
        return fail(ErrorCode::Invalid, "Jira workspace URL must use HTTPS");
    if (url->host.empty() || is_one_of(url->host, {"localhost", "[::1]", "::1"})
        || text::starts_with_any(url->host, {"127.", "169.254."}))
        return fail(ErrorCode::Invalid, "Jira workspace URL cannot point to loopback/link-local addresses");
    return address;
}

std::string_view blank_if_missing(std::optional<std::string> const& text)
{
    return text ? text::trim(*text) : std::string_view();
}

} // namespace vembra::connectors
