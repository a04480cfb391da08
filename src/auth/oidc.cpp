#include "auth/oidc.h"

#include "base/text.h"
#include "net/http_client.h"
#include "net/json_request.h"
#include "net/url.h"
#include "platform/data_folders.h"
#include "platform/environment.h"
#include "platform/files.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <functional>

namespace vembra::auth::oidc {

using Json = nlohmann::json;

// What a published build is registered as with the providers. Without them the user's own registration is needed.
static constexpr std::string_view BUILT_IN_GOOGLE_CLIENT;
static constexpr std::string_view BUILT_IN_MICROSOFT_CLIENT;

static std::optional<std::string> unless_blank(std::string_view text)
{
    text = text::trim(text);
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

static std::optional<std::string> first_set(std::initializer_list<char const*> variables)
{
    for (char const* const variable : variables) {
        if (auto value = unless_blank(platform::environment(variable)))
            return value;
    }
    return std::nullopt;
}

// The first file of the folder for keys that tells the value.
static std::optional<std::string> find_in_keys(
    std::function<std::optional<std::string>(std::string_view name, std::function<std::string()> const& content)> const&
        value_in)
{
    auto const data = platform::local_data_folder();
    if (!data)
        return std::nullopt;
    std::error_code error;
    for (std::filesystem::directory_iterator at(*data / "Vembra" / "keys", error), end; !error && at != end;
         at.increment(error)) {
        auto const content = [&] {
            auto const file = platform::read_file(at->path());
            return file && *file ? std::string(text_of(**file)) : std::string();
        };
        if (auto value = value_in(at->path().filename().native(), content))
            return value;
    }
    return std::nullopt;
}

// The file that Google's console gives for an installed program.
static std::optional<std::string> in_google_file(
    std::string_view name, std::function<std::string()> const& content, char const* member)
{
    if (!name.starts_with("client_secret_") || !name.ends_with(".json"))
        return std::nullopt;
    Json const file = Json::parse(content(), nullptr, false);
    if (!file.is_object() || !file.contains("installed") || !file["installed"].is_object())
        return std::nullopt;
    Json const value = file["installed"].value(member, Json());
    return value.is_string() ? unless_blank(value.get_ref<std::string const&>()) : std::nullopt;
}

static bool is_entra_note(std::string_view name)
{
    return text::contains(name, "Entra") && name.ends_with(".txt");
}

// Notes are copied from the page on which Microsoft shows a registration.
static std::optional<std::string> in_note(std::string_view note, std::string_view label)
{
    for (std::string_view const line : text::lines(note)) {
        if (text::contains(line, label))
            return unless_blank(text::split(line, ":")[1]);
    }
    return std::nullopt;
}

Result<std::string> google_client_id(std::optional<std::string> const& chosen)
{
    if (auto id = unless_blank(chosen.value_or("")))
        return *id;
    if (auto id = first_set({"GOOGLE_CLIENT_ID", "VEMBRA_GOOGLE_CLIENT_ID"}))
        return *id;
    auto const stored = find_in_keys([](std::string_view name, auto const& content) {
        auto id = in_google_file(name, content, "client_id");
        return id || name != "google_client_id.txt" ? id : unless_blank(content());
    });
    if (stored)
        return *stored;
    if (!BUILT_IN_GOOGLE_CLIENT.empty())
        return std::string(BUILT_IN_GOOGLE_CLIENT);
    return fail(ErrorCode::NotFound,
        "Google Client ID is not configured. Please set GOOGLE_CLIENT_ID environment variable or place client_secret "
        "JSON in %LOCALAPPDATA%\\Vembra\\keys.");
}

std::optional<std::string> google_client_secret()
{
    if (auto secret = first_set({"GOOGLE_CLIENT_SECRET"}))
        return secret;
    return find_in_keys([](std::string_view name, auto const& content) {
        auto secret = in_google_file(name, content, "client_secret");
        return secret || name != "google_client_secret.txt" ? secret : unless_blank(content());
    });
}

Result<std::string> microsoft_client_config(std::optional<std::string> const& chosen)
{
    if (auto id = unless_blank(chosen.value_or("")))
        return *id;
    if (auto id = first_set({"MICROSOFT_CLIENT_ID", "VEMBRA_MS_CLIENT_ID"}))
        return *id;
    auto const stored = find_in_keys([](std::string_view name, auto const& content) {
        if (name == "microsoft_client_id.txt")
            return unless_blank(content());
        return is_entra_note(name) ? in_note(content(), "Application (client) ID:") : std::nullopt;
    });
    if (stored)
        return *stored;
    if (!BUILT_IN_MICROSOFT_CLIENT.empty())
        return std::string(BUILT_IN_MICROSOFT_CLIENT);
    return fail(ErrorCode::NotFound,
        "Microsoft Client ID is not configured. Please set MICROSOFT_CLIENT_ID environment variable or place Entra "
        "details in %LOCALAPPDATA%\\Vembra\\keys.");
}

std::string microsoft_tenant()
{
    if (auto tenant = first_set({"MICROSOFT_TENANT_ID", "VEMBRA_MS_TENANT_ID"}))
        return *tenant;
    auto const stored = find_in_keys([](std::string_view name, auto const& content) -> std::optional<std::string> {
        if (!is_entra_note(name))
            return std::nullopt;
        std::string const note = content();
        if (text::contains_any(text::lower(note),
                {"all microsoft account users", "any organizational directory", "personal microsoft accounts"}))
            return "common";
        return in_note(note, "Directory (tenant) ID:");
    });
    return stored.value_or("common");
}

records::RecordTable const& TokenResponse::record()
{
    using T = TokenResponse;
    using records::field;
    static records::RecordTable const table("TokenResponse", "",
        {
            field(&T::access_token, "access_token").as("access_token"),
            field(&T::token_type, "token_type").as("token_type"),
            field(&T::expires_in, "expires_in").as("expires_in"),
            field(&T::refresh_token, "refresh_token").as("refresh_token"),
            field(&T::scope, "scope"),
            field(&T::id_token, "id_token").as("id_token"),
        });
    return table;
}

std::optional<int64_t> TokenResponse::expires_at_ms(int64_t now_ms) const
{
    constexpr int64_t MOST_SECONDS = int64_t(100) * 366 * 24 * 3600;
    if (!expires_in)
        return std::nullopt;
    return now_ms + std::clamp<int64_t>(*expires_in, 0, MOST_SECONDS) * 1000;
}

records::RecordTable const& GoogleDesktopBrokerRequest::record()
{
    using G = GoogleDesktopBrokerRequest;
    using records::field;
    static records::RecordTable const table("GoogleDesktopBrokerRequest", "",
        {
            field(&G::provider, "provider"),
            field(&G::grant_type, "grant_type"),
            field(&G::client_id, "client_id"),
            field(&G::code, "code").or_left_out(),
            field(&G::code_verifier, "code_verifier").or_left_out(),
            field(&G::redirect_uri, "redirect_uri").or_left_out(),
            field(&G::refresh_token, "refresh_token").or_left_out(),
        });
    return table;
}

static Result<TokenResponse> tokens_in(std::string_view body, std::string_view provider)
{
    auto tokens = records::deserialize<TokenResponse>(body);
    if (!tokens)
        return fail(tokens.error().prefixed(fmt::format("Failed to parse {}TokenResponse: ", provider)));
    return tokens;
}

// No redirect takes a code or a token along to somewhere else.
static net::HttpRequest secret_post(std::string const& url, std::string_view type, std::string body)
{
    return {.url = url,
        .method = "POST",
        .headers = {{"Content-Type", std::string(type), true}, {"Accept", "application/json"}},
        .body = std::move(body),
        .time_limit = std::chrono::seconds(15)};
}

Result<TokenResponse> exchange_google_code_via_broker(net::HttpClient& client, std::string const& broker,
    GoogleDesktopBrokerRequest const& request, std::string_view context, net::Endpoints const& endpoints)
{
    net::HttpRequest post = secret_post(broker, "application/json", records::serialize(request));
    post.headers.push_back({"X-Vembra-Client", "desktop"});
    auto const response = client.send(post);
    if (!response)
        return fail(response.error().prefixed("Failed to reach Google OAuth token broker: "));
    if (!response->is_success())
        return fail(http_error_text(response->status, response->body, context, endpoints));
    return tokens_in(response->body, "Google");
}

Result<TokenResponse> request_tokens(net::HttpClient& client, std::string const& url, std::string form,
    std::string_view provider, std::string_view purpose, net::Endpoints const& endpoints)
{
    auto const response = client.send(secret_post(url, "application/x-www-form-urlencoded", std::move(form)));
    if (!response)
        return fail(response.error().prefixed(fmt::format("Failed to send {} {} request: ", provider, purpose)));
    std::string const context = fmt::format("{} {} failed", provider, purpose);
    if (!response->is_success() && provider == "Google")
        return fail(http_error_text(response->status, response->body, context, endpoints));
    if (!response->is_success())
        return fail(fmt::format("{} ({}): {}", context, response->status, response->body));
    return tokens_in(response->body, provider);
}

std::string http_error_text(
    int status, std::string_view body, std::string_view context, net::Endpoints const& endpoints)
{
    auto const told = [&](std::string_view detail) { return fmt::format("{} ({}): {}", context, status, detail); };
    Json const json = net::parse_json(body);
    auto const member = [&](char const* name) {
        Json const value = json.is_object() ? json.value(name, Json()) : Json();
        return value.is_string() ? value.get<std::string>() : std::string();
    };
    std::string const error = member("error");
    std::string const description =
        member(json.is_object() && json.contains("error_description") ? "error_description" : "message");
    if (!error.empty() && !description.empty() && !text::equals_ignoring_ascii_case(error, description))
        return told(error + ": " + description);
    if (!error.empty() || !description.empty())
        return told(description.empty() ? error : description);

    if (status == 404)
        return told(fmt::format(
            "Google OAuth desktop token broker is not available on this portal host yet. Sign in via {} Web Portal or "
            "place your Google client_secret JSON in %LOCALAPPDATA%\\Vembra\\keys\\.",
            net::parse_url(endpoints.account_portal).value_or(net::Url()).host));
    if (text::starts_with_any(text::trim(body), {"<!DOCTYPE", "<html"}))
        return told("Unexpected HTML error response from token endpoint.");
    return told(body);
}

} // namespace vembra::auth::oidc
