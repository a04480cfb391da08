#include "enterprise/sign_in/sign_in.h"

#include "auth/loopback_receiver.h"
#include "auth/pkce.h"
#include "base/base64.h"
#include "base/identifiers.h"
#include "base/lists.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "enterprise/sign_in/saml.h"
#include "enterprise/sign_in/trust_bundle.h"
#include "formats/xml_reader.h"
#include "net/reachable.h"
#include "net/url.h"
#include "storage/databases/connection.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <zlib.h>

namespace vembra::enterprise {

using auth::manager::AuthManager;
using records::AuthAccount;
using records::AuthProvider;
using records::field;

static constexpr std::string_view USER_AGENT = "Vembra-Peravinth-Client/0.1.0";
static constexpr std::chrono::seconds PATIENCE {15};

records::RecordTable const& OidcSsoStartResult::record()
{
    using R = OidcSsoStartResult;
    static records::RecordTable const table("OidcSsoStartResult", "",
        {field(&R::authorization_url, "authorization_url"), field(&R::redirect_uri, "redirect_uri"),
            field(&R::state, "state")});
    return table;
}

static Result<AuthAccount> keep(AuthManager& manager, AuthAccount account, std::string_view what_failed,
    std::optional<auth::oidc::TokenResponse> const& tokens, std::string const& summary)
{
    if (auto const saved = auth::manager::save_auth_account(manager.storage(), account, tokens); !saved)
        return fail(saved.error().prefixed(what_failed));
    auth::manager::note_sign_in(manager.storage(), account, summary);
    return account;
}

// --- OpenID Connect

namespace {

struct OidcDiscoveryConfig {
    std::string issuer;
    std::string authorization_endpoint;
    std::string token_endpoint;
    std::optional<std::string> userinfo_endpoint;
    std::string jwks_uri; // never asked: keys come with the organisation's signature

    static records::RecordTable const& record()
    {
        using C = OidcDiscoveryConfig;
        static records::RecordTable const table("OidcDiscoveryConfig", "",
            {
                field(&C::issuer, "issuer"),
                field(&C::authorization_endpoint, "").as("authorization_endpoint"),
                field(&C::token_endpoint, "").as("token_endpoint"),
                field(&C::userinfo_endpoint, "").as("userinfo_endpoint"),
                field(&C::jwks_uri, "").as("jwks_uri"),
            });
        return table;
    }
};

// What many providers say of somebody only when they are asked.
struct UserInfo {
    std::string sub;
    std::optional<std::string> email;
    std::optional<std::string> name;
    std::optional<std::string> preferred_username;

    static records::RecordTable const& record()
    {
        using U = UserInfo;
        static records::RecordTable const table("UserInfo", "",
            {field(&U::sub, "sub"), field(&U::email, "email"), field(&U::name, "name"),
                field(&U::preferred_username, "").as("preferred_username")});
        return table;
    }
};

struct OidcClient {
    std::string issuer;
    std::string client_id;
    std::vector<oidc::OidcJwkKey> keys;
};

std::optional<std::string> unless_blank(std::optional<std::string> const& text)
{
    if (!text || text::trim(*text).empty())
        return std::nullopt;
    return std::string(text::trim(*text));
}

std::string discovery_url(std::string_view issuer)
{
    constexpr std::string_view DOCUMENT = ".well-known/openid-configuration";
    issuer = text::trim_end_chars(issuer, "/");
    return std::string(issuer) + (issuer.ends_with(DOCUMENT) ? "" : "/" + std::string(DOCUMENT));
}

Result<void> refuse_unprotected(std::string const& address)
{
    if (address.starts_with("https://") || (address.starts_with("http://") && net::is_this_machine(address)))
        return {};
    return fail(ErrorCode::Invalid, fmt::format("The identity provider's address '{}' isn't https", address));
}

Result<OidcDiscoveryConfig> discover(AuthManager& manager, std::string const& issuer)
{
    std::string const url = discovery_url(issuer);
    TRY(refuse_unprotected(url)); // somebody on the way could name addresses of his own
    auto const answer = manager.client().send(
        {.url = url, .headers = {{"User-Agent", std::string(USER_AGENT)}}, .time_limit = PATIENCE});
    if (!answer)
        return fail(answer.error().prefixed(fmt::format("Failed to reach OIDC discovery endpoint '{}': ", url)));
    if (!answer->is_success())
        return fail(fmt::format("OIDC discovery request to '{}' failed with HTTP status: {}", url, answer->status));
    auto config = records::deserialize<OidcDiscoveryConfig>(answer->body);
    if (!config)
        return fail(config.error().prefixed(fmt::format("Failed to parse OIDC discovery JSON from '{}': ", url)));
    // Codes and tokens go there, and whatever opens such an address here opens the first one.
    for (std::string const& endpoint :
        {config->authorization_endpoint, config->token_endpoint, config->userinfo_endpoint.value_or("https://")})
        TRY(refuse_unprotected(endpoint));
    return config;
}

// The claims with what the provider tells when asked, if the token says nothing of a name or an address.
void complete_claims(AuthManager& manager, OidcDiscoveryConfig const& provider, std::string const& access_token,
    oidc::OidcIdTokenClaims& claims)
{
    if ((claims.email && claims.name) || !provider.userinfo_endpoint)
        return;
    auto const answer = manager.client().send({.url = *provider.userinfo_endpoint,
        .headers = {{"Authorization", "Bearer " + access_token, true}, {"User-Agent", std::string(USER_AGENT)}},
        .time_limit = PATIENCE});
    if (!answer || !answer->is_success())
        return;
    auto const user = records::deserialize<UserInfo>(answer->body);
    if (!user || user->sub != claims.sub)
        return;
    claims.email = claims.email ? claims.email : user->email;
    claims.name = claims.name ? claims.name : user->name;
    claims.preferred_username = claims.preferred_username ? claims.preferred_username : user->preferred_username;
}

// False when this was seen before, or when it is too late for it.
Result<bool> note_use(storage::Storage& storage, std::string_view identifier, int64_t expires_at_unix)
{
    int64_t const now = storage.clock().now_ms() / SECOND_MS;
    identifier = text::trim(identifier);
    if (identifier.empty() || now >= expires_at_unix)
        return false;
    return storage.write_system([&](storage::Connection& system) -> Result<bool> {
        TRY(system.run("DELETE FROM saml_assertion_replay WHERE expires_at_unix <= ?1", now));
        return TRY(system.run("INSERT INTO saml_assertion_replay (assertion_id, expires_at_unix, recorded_at_unix) "
                              "VALUES (?1, ?2, ?3) ON CONFLICT(assertion_id) DO NOTHING",
                   identifier, expires_at_unix, now))
            == 1;
    });
}

Result<oidc::OidcIdTokenClaims> verified_claims(AuthManager& manager, TrustAnchors const& anchors,
    std::string const& id_token, std::optional<std::string> const& expected_nonce, std::string const& tenant)
{
    auto const bundle = TRY(resolve_sso_trust_bundle(manager.storage(), anchors, tenant));
    auto const refuse = [&](std::string_view what) {
        return fail(ErrorCode::Invalid,
            fmt::format("OIDC SSO rejected: enrolled trust bundle for tenant '{}' has no {}", tenant, what));
    };
    auto const issuer = unless_blank(bundle.oidc_issuer), client = unless_blank(bundle.oidc_client_id);
    if (!issuer)
        return refuse("OIDC issuer");
    if (!client)
        return refuse("OIDC client_id");
    if (!bundle.oidc_jwks)
        return refuse("JWKS");
    auto claims = TRY(oidc::verify_oidc_id_token(
        id_token, *issuer, *client, expected_nonce, bundle.oidc_jwks->keys, manager.clock().now_ms() / SECOND_MS));
    // Without the signature: the same token may be given another one that holds.
    std::string const signed_part = id_token.substr(0, id_token.rfind('.'));
    if (!TRY(note_use(manager.storage(), "oidc:" + crypto::blake3_hex(bytes_of(signed_part)), claims.exp)))
        return fail(ErrorCode::Invalid, "OIDC ID token replay detected");
    return claims;
}

Result<AuthAccount> keep_oidc_account(AuthManager& manager, oidc::OidcIdTokenClaims const& claims,
    std::string const& tenant, std::optional<auth::oidc::TokenResponse> const& tokens)
{
    bool const is_personal = tenant == "personal";
    int64_t const now = manager.clock().now_ms();
    std::string const email =
        claims.email ? *claims.email : claims.preferred_username.value_or(claims.sub + "@organization.local");
    return keep(manager,
        {.account_id = "oidc:" + tenant + ":" + claims.sub,
            .provider = AuthProvider::Oidc,
            .email = email,
            .display_name = claims.name     ? claims.name
                : claims.preferred_username ? claims.preferred_username
                                            : claims.email,
            .tenant_id = is_personal ? std::nullopt : std::optional(tenant),
            .vault_id = is_personal ? "personal" : "org:" + tenant,
            .token_expires_at_ms = claims.exp * SECOND_MS,
            .created_at_ms = now,
            .last_login_at_ms = now},
        "Failed to persist OIDC auth account: ", tokens,
        fmt::format("Enterprise user '{}' authenticated via OIDC SSO (issuer: '{}')", email, claims.iss));
}

// A sign-in from its first page until the browser is back.
struct OidcSignIn {
    AuthManager& manager;
    TrustAnchors anchors;
    std::string tenant;
    std::string client_id;
    OidcDiscoveryConfig provider;
    auth::pkce::PkcePair pkce = auth::pkce::generate_pkce_pair();
    auth::pkce::LoopbackListener listener {};
    std::string redirect_uri {};
};

Result<AuthAccount> finish(OidcSignIn& sign_in, std::stop_token stop)
{
    AuthManager& manager = sign_in.manager;
    std::string const code =
        TRY(auth::pkce::run_loopback_receiver(std::move(sign_in.listener), sign_in.pkce.state, std::move(stop)));
    std::string const& endpoint = sign_in.provider.token_endpoint;
    auto const answer = manager.client().send({.url = endpoint,
        .method = "POST",
        .headers = {{"Content-Type", "application/x-www-form-urlencoded", true},
            {"User-Agent", std::string(USER_AGENT)}, {"Accept", "application/json"}},
        .body = net::query_of({{"grant_type", "authorization_code"}, {"client_id", sign_in.client_id}, {"code", code},
            {"code_verifier", sign_in.pkce.code_verifier}, {"redirect_uri", sign_in.redirect_uri}}),
        .time_limit = PATIENCE});
    if (!answer)
        return fail(answer.error().prefixed(fmt::format("Failed to connect to OIDC token endpoint '{}': ", endpoint)));
    if (!answer->is_success())
        return fail(fmt::format("OIDC token exchange failed: {}", answer->body));
    auto const tokens = records::deserialize<auth::oidc::TokenResponse>(answer->body);
    if (!tokens)
        return fail(tokens.error().prefixed("Failed to deserialize OIDC token response JSON: "));
    if (!unless_blank(tokens->id_token))
        return fail(ErrorCode::Invalid, "OIDC token endpoint response missing id_token");
    auto claims = TRY(verified_claims(manager, sign_in.anchors, *tokens->id_token, {}, sign_in.tenant));
    complete_claims(manager, sign_in.provider, tokens->access_token, claims);
    return keep_oidc_account(manager, claims, sign_in.tenant, *tokens);
}

} // namespace

Result<OidcSsoStartResult> start_oidc_sso_login(
    AuthManager& manager, TrustAnchors const& anchors, std::string const& tenant_id, auth::SignInEnded ended)
{
    auto const bundle = TRY(resolve_sso_trust_bundle(manager.storage(), anchors, tenant_id));
    auto const issuer = unless_blank(bundle.oidc_issuer), client = unless_blank(bundle.oidc_client_id);
    if (!issuer)
        return fail(
            ErrorCode::Invalid, fmt::format("OIDC SSO rejected: no verified issuer for tenant '{}'", tenant_id));
    if (!client)
        return fail(
            ErrorCode::Invalid, fmt::format("OIDC SSO rejected: no verified client_id for tenant '{}'", tenant_id));
    OidcDiscoveryConfig provider = TRY(discover(manager, *issuer));
    auto const sign_in =
        std::make_shared<OidcSignIn>(OidcSignIn {manager, anchors, tenant_id, *client, std::move(provider)});
    sign_in->listener = TRY(auth::pkce::bind_loopback_listener());
    sign_in->redirect_uri = auth::pkce::loopback_redirect_uri(sign_in->listener);

    std::string const& page = sign_in->provider.authorization_endpoint;
    OidcSsoStartResult const result {.authorization_url = page + (text::contains(page, "?") ? "&" : "?")
            + net::query_of({{"response_type", "code"}, {"client_id", *client}, {"redirect_uri", sign_in->redirect_uri},
                {"scope", "openid email profile"}, {"code_challenge", sign_in->pkce.code_challenge},
                {"code_challenge_method", "S256"}, {"state", sign_in->pkce.state}}),
        .redirect_uri = sign_in->redirect_uri,
        .state = sign_in->pkce.state};
    TRY(manager.sign_in_with_browser("organisation", "your organization", result.authorization_url,
        [sign_in, ended = std::move(ended)](std::stop_token stop) {
            auto account = finish(*sign_in, std::move(stop));
            if (account || account.error().code != ErrorCode::Cancelled)
                ended(std::move(account));
        }));
    return result;
}

Result<AuthAccount> verify_sso_against_trust_bundle(AuthManager& manager, TrustAnchors const& anchors,
    std::string const& id_token, std::optional<std::string> const& expected_nonce, std::string const& tenant_id)
{
    auto const claims = TRY(verified_claims(manager, anchors, id_token, expected_nonce, tenant_id));
    return keep_oidc_account(manager, claims, tenant_id, {});
}

// --- SAML

// Bare, as the binding demands.
static Bytes deflated(std::string_view text)
{
    constexpr size_t HEADER_SIZE = 2, CHECKSUM_SIZE = 4;
    uLongf size = ::compressBound(uLong(text.size()));
    Bytes stream(size);
    ::compress2(stream.data(), &size, bytes_of(text).data(), uLong(text.size()), Z_BEST_COMPRESSION);
    return {stream.begin() + HEADER_SIZE, stream.begin() + ptrdiff_t(size - CHECKSUM_SIZE)};
}

static std::string in_attribute(std::string_view text)
{
    return formats::escape_xml(text, "\"'\t\n\r");
}

std::string saml_sp_metadata_xml(std::string_view entity_id, std::string_view acs_url)
{
    return fmt::format(R"(<?xml version="1.0" encoding="UTF-8"?>
<md:EntityDescriptor xmlns:md="urn:oasis:names:tc:SAML:2.0:metadata" entityID="{}">
  <md:SPSSODescriptor AuthnRequestsSigned="false" WantAssertionsSigned="true" protocolSupportEnumeration="urn:oasis:names:tc:SAML:2.0:protocol">
    <md:NameIDFormat>urn:oasis:names:tc:SAML:1.1:nameid-format:emailAddress</md:NameIDFormat>
    <md:AssertionConsumerService Binding="urn:oasis:names:tc:SAML:2.0:bindings:HTTP-POST" Location="{}" index="1" isDefault="true"/>
  </md:SPSSODescriptor>
</md:EntityDescriptor>)",
        in_attribute(entity_id), in_attribute(acs_url));
}

static Result<std::string> validate_https_url(std::string_view typed, std::string_view label)
{
    std::string const address(text::trim(typed));
    if (address.empty())
        return fail(ErrorCode::Invalid, fmt::format("{} cannot be empty", label));
    auto const url = net::parse_url(address);
    if (!url)
        return fail(ErrorCode::Invalid, fmt::format("Invalid {} '{}': it isn't a whole address", label, address));
    if (url->has_credentials)
        return fail(ErrorCode::Invalid, fmt::format("{} must not contain userinfo credentials", label));
    if (url->host.empty())
        return fail(ErrorCode::Invalid, fmt::format("{} is missing a valid host", label));
    if (url->scheme != "https")
        return fail(ErrorCode::Invalid, fmt::format("{} must use HTTPS (got '{}')", label, url->scheme));
    return address;
}

Result<SamlRequest> make_saml_request(
    std::string_view idp_sso_url, std::string_view sp_entity_id, std::string_view acs_url, int64_t now_ms)
{
    std::string const page = TRY(validate_https_url(idp_sso_url, "SAML IdP SSO URL"));
    CivilTime const now = civil_from_utc_ms(now_ms);
    SamlRequest request {.id = "_id_" + random_uuid(), .relay_state = random_uuid()};
    std::string const xml = fmt::format(
        R"(<samlp:AuthnRequest xmlns:samlp="urn:oasis:names:tc:SAML:2.0:protocol" xmlns:saml="urn:oasis:names:tc:SAML:2.0:assertion" ID="{}" Version="2.0" IssueInstant="{:04}-{:02}-{:02}T{:02}:{:02}:{:02}Z" Destination="{}" AssertionConsumerServiceURL="{}" ProtocolBinding="urn:oasis:names:tc:SAML:2.0:bindings:HTTP-POST"><saml:Issuer>{}</saml:Issuer><samlp:NameIDPolicy Format="urn:oasis:names:tc:SAML:1.1:nameid-format:unspecified" AllowCreate="true"/></samlp:AuthnRequest>)",
        request.id, now.year, now.month, now.day, now.hour, now.minute, now.second, in_attribute(page),
        in_attribute(acs_url), in_attribute(sp_entity_id));
    request.address = page + (text::contains(page, "?") ? "&" : "?")
        + net::query_of({{"SAMLRequest", base64_encode(deflated(xml))}, {"RelayState", request.relay_state}});
    return request;
}

static std::string first_value(saml::SamlAssertion const& assertion, std::initializer_list<std::string_view> names)
{
    for (std::string_view const name : names) {
        auto const found = assertion.attributes.find(std::string(name));
        if (found != assertion.attributes.end() && !found->second.empty() && !text::trim(found->second.front()).empty())
            return std::string(text::trim(found->second.front()));
    }
    return {};
}

static std::vector<std::string> groups_in(saml::SamlAssertion const& assertion)
{
    std::vector<std::string> groups;
    for (std::string_view const name :
        {"groups", "group", "memberOf", "http://schemas.microsoft.com/ws/2008/06/identity/claims/groups",
            "http://schemas.xmlsoap.org/claims/Group"}) {
        auto const found = assertion.attributes.find(std::string(name));
        if (found == assertion.attributes.end())
            continue;
        for (std::string const& value : found->second) {
            for (std::string_view const piece : text::split(text::replace_all(value, ";", ","), ",")) {
                std::string group(text::trim(piece));
                if (!group.empty() && !is_one_of(group, groups))
                    groups.push_back(std::move(group));
            }
        }
    }
    return groups;
}

static Result<void> refuse_replay(storage::Storage& storage, std::string const& identifier, int64_t expires_at_unix,
    std::string_view cache, std::string replay)
{
    auto const is_new = note_use(storage, identifier, expires_at_unix);
    if (!is_new)
        return fail(is_new.error().prefixed(fmt::format("Failed to persist SAML {} replay cache: ", cache)));
    return *is_new ? Result<void>() : fail(ErrorCode::Invalid, std::move(replay));
}

Result<AuthAccount> complete_saml_sso_login(
    AuthManager& manager, TrustAnchors const& anchors, SamlResponse const& response)
{
    storage::Storage& storage = manager.storage();
    int64_t const now = manager.clock().now_ms();
    std::string const& tenant = response.tenant_id;
    auto const bundle = TRY(resolve_sso_trust_bundle(storage, anchors, tenant));
    auto const certificate = unless_blank(bundle.saml_idp_x509_cert_pem);
    if (!certificate)
        return fail(ErrorCode::Invalid,
            fmt::format(
                "SAML SSO rejected: enrolled trust bundle for tenant '{}' has no IdP X.509 certificate", tenant));
    auto const audience = unless_blank(bundle.saml_expected_audience);
    if (audience && *audience != text::trim(response.expected_audience))
        return fail(ErrorCode::Invalid,
            fmt::format("SAML SSO rejected: audience '{}' does not match enrolled tenant audience '{}'",
                response.expected_audience, *audience));
    auto const assertion = TRY(saml::validate_saml_response(
        response.xml, response.expected_audience, *certificate, response.expected_in_response_to, now));

    int64_t const expires_at = assertion.not_on_or_after_ms / SECOND_MS;
    TRY(refuse_replay(storage, assertion.assertion_id, expires_at, "assertion",
        fmt::format("SAML assertion replay detected for AssertionID '{}'", assertion.assertion_id)));
    if (auto const request = unless_blank(assertion.in_response_to))
        TRY(refuse_replay(storage, "irt:" + *request, expires_at, "InResponseTo",
            fmt::format("SAML InResponseTo replay detected for '{}'", *request)));

    std::string email = first_value(assertion,
        {"email", "mail", "Email", "User.Email", "http://schemas.xmlsoap.org/ws/2005/05/identity/claims/emailaddress"});
    if (email.empty() && text::contains(assertion.name_id, "@"))
        email = assertion.name_id;
    if (email.empty())
        return fail(ErrorCode::Invalid,
            fmt::format(
                "Could not resolve corporate email from SAML assertion attributes or NameID: '{}'", assertion.name_id));
    std::string const name = first_value(
        assertion, {"displayName", "name", "FullName", "http://schemas.xmlsoap.org/ws/2005/05/identity/claims/name"});
    return keep(manager,
        {.account_id = "saml:" + tenant + ":" + email,
            .provider = AuthProvider::Saml,
            .email = email,
            .display_name = name.empty() ? email : name,
            .tenant_id = tenant,
            .vault_id = "org:" + tenant,
            .created_at_ms = now,
            .last_login_at_ms = now},
        "Failed to persist SAML auth account: ", {},
        fmt::format("Enterprise user '{}' authenticated via SAML 2.0 SSO (tenant: '{}', groups: {})", email, tenant,
            groups_in(assertion)));
}

Result<std::string> start_saml_sso_login(AuthManager& manager, TrustAnchors const& anchors,
    std::string const& idp_sso_url, std::string const& sp_entity_id, std::string const& acs_url,
    std::string const& tenant_id, auth::SignInEnded ended)
{
    SamlRequest const request = TRY(make_saml_request(idp_sso_url, sp_entity_id, acs_url, manager.clock().now_ms()));
    auto const here = net::parse_url(acs_url);
    auto const port = here ? text::number<uint16_t>(here->port) : std::nullopt;
    if (!here || here->scheme != "http" || !net::is_this_machine(acs_url) || !port)
        return request.address; // somebody else takes the answer, and hands it over
    auto const listener = std::make_shared<auth::pkce::LoopbackListener>(TRY(auth::pkce::bind_loopback_port(*port)));
    std::string const path = here->path.empty() ? "/" : here->path;
    auto const wait = [=, &manager, ended = std::move(ended)](std::stop_token stop) {
        Result<AuthAccount> account = fail("");
        auto const received = auth::pkce::receive_posted_form(
            std::move(*listener), path, "RelayState", request.relay_state,
            [&](auth::pkce::CallbackParameters const& form) -> Result<void> {
                auto const answer = form.find("SAMLResponse");
                auto const xml = answer == form.end() ? std::nullopt : base64_decode(answer->second);
                if (!xml)
                    return fail(ErrorCode::Invalid, "The identity provider's answer isn't Base64");
                account = complete_saml_sso_login(
                    manager, anchors, {std::string(text_of(*xml)), sp_entity_id, tenant_id, request.id});
                return account ? Result<void>() : fail(account.error());
            },
            std::move(stop));
        if (!received)
            account = fail(received.error());
        if (account || account.error().code != ErrorCode::Cancelled)
            ended(std::move(account));
    };
    TRY(manager.sign_in_with_browser("organisation", "your organization", request.address, wait));
    return request.address;
}

} // namespace vembra::enterprise
