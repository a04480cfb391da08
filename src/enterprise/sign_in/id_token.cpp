#include "enterprise/sign_in/id_token.h"

#include "base/lists.h"
#include "base/text.h"
#include "crypto/public_key.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace vembra::enterprise::oidc {

using records::field;

static constexpr int64_t MOST_SECONDS_AHEAD = 300; // of a provider's clock

records::RecordTable const& OidcJwkKey::record()
{
    using K = OidcJwkKey;
    static records::RecordTable const table("OidcJwkKey", "",
        {field(&K::kty, "kty"), field(&K::kid, "kid"), field(&K::use, "use"), field(&K::alg, "alg"), field(&K::n, "n"),
            field(&K::e, "e"), field(&K::crv, "crv"), field(&K::x, "x"), field(&K::y, "y")});
    return table;
}

records::RecordTable const& OidcJwksResponse::record()
{
    static records::RecordTable const table("OidcJwksResponse", "", {field(&OidcJwksResponse::keys, "keys")});
    return table;
}

void write_value(json::Writer& writer, Audience const& audience)
{
    writer.write(audience.texts);
}

static std::string quoted(std::string_view text)
{
    return "\"" + text::replace_all(text::replace_all(text, "\\", "\\\\"), "\"", "\\\"") + "\"";
}

Result<void> read_value(json::Reader& reader, Audience& audience)
{
    audience = {};
    auto const read_one = [&]() -> Result<std::string> {
        if (reader.peek() != json::Reader::Kind::String)
            return std::string(TRY(reader.raw()));
        std::string text;
        TRY(reader.read(text));
        audience.texts.push_back(text);
        return "String(" + quoted(text) + ")";
    };
    if (reader.peek() != json::Reader::Kind::Array) {
        audience.shown = TRY(read_one());
        return {};
    }
    std::vector<std::string> shown;
    TRY(reader.array([&]() -> Result<void> {
        shown.push_back(TRY(read_one()));
        return {};
    }));
    audience.shown = fmt::format("Array [{}]", fmt::join(shown, ", "));
    return {};
}

records::RecordTable const& OidcIdTokenClaims::record()
{
    using C = OidcIdTokenClaims;
    static records::RecordTable const table("OidcIdTokenClaims", "",
        {
            field(&C::iss, "iss"),
            field(&C::sub, "sub"),
            field(&C::aud, "aud"),
            field(&C::exp, "exp"),
            field(&C::iat, "iat"),
            field(&C::email, "email"),
            field(&C::email_verified, "").as("email_verified"),
            field(&C::name, "name"),
            field(&C::preferred_username, "").as("preferred_username"),
            field(&C::groups, "groups"),
            field(&C::tid, "tid"),
            field(&C::nonce, "nonce"),
            field(&C::azp, "azp"),
        });
    return table;
}

Result<Bytes> base64url_decode(std::string_view text)
{
    text = text::trim_end_chars(text, "=");
    Bytes bytes;
    bytes.reserve(text.size() * 3 / 4);
    uint32_t bits = 0;
    int count = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        char const c = text[i];
        uint32_t value = 0;
        if (c >= 'A' && c <= 'Z')
            value = uint32_t(c - 'A');
        else if (c >= 'a' && c <= 'z')
            value = uint32_t(c - 'a') + 26;
        else if (c >= '0' && c <= '9')
            value = uint32_t(c - '0') + 52;
        else if (c == '-' || c == '+')
            value = 62;
        else if (c == '_' || c == '/')
            value = 63;
        else if (c == ' ' || c == '\t' || c == '\n' || c == '\r')
            continue;
        else
            return fail(ErrorCode::Invalid,
                fmt::format(
                    "Invalid base64url character: {}", text.substr(i, text::next_char_boundary(text, i + 1) - i)));
        bits = bits << 6 | value;
        count += 6;
        if (count >= 8) {
            count -= 8;
            bytes.push_back(uint8_t(bits >> count));
        }
    }
    return bytes;
}

namespace {

struct OidcJwtHeader {
    std::string alg;
    std::optional<std::string> kid;

    static records::RecordTable const& record()
    {
        static records::RecordTable const table(
            "OidcJwtHeader", "", {field(&OidcJwtHeader::alg, "alg"), field(&OidcJwtHeader::kid, "kid")});
        return table;
    }
};

struct Algorithm {
    std::string_view name;
    std::string_view key_type;
    crypto::SignatureScheme scheme;
    std::string_view curve;
};
constexpr std::array ALGORITHMS {
    Algorithm {"RS256", "RSA", crypto::SignatureScheme::RsaSha256, ""},
    Algorithm {"RS384", "RSA", crypto::SignatureScheme::RsaSha384, ""},
    Algorithm {"RS512", "RSA", crypto::SignatureScheme::RsaSha512, ""},
    Algorithm {"ES256", "EC", crypto::SignatureScheme::EcdsaP256Sha256, "P-256"},
    Algorithm {"ES384", "EC", crypto::SignatureScheme::EcdsaP384Sha384, "P-384"},
};

std::string shown(std::optional<std::string> const& text)
{
    return text ? "Some(" + quoted(*text) + ")" : "None";
}

Result<std::string> decoded(std::string_view segment, std::string_view what)
{
    auto const bytes = base64url_decode(segment);
    if (!bytes)
        return fail(bytes.error().prefixed(fmt::format("Failed to base64url-decode OIDC ID token {}: ", what)));
    return std::string(text_of(*bytes));
}

template <typename T> Result<T> parsed(std::string_view segment, std::string_view what)
{
    std::string const json = TRY(decoded(segment, what));
    auto value = records::deserialize<T>(json);
    return value ? std::move(value)
                 : fail(value.error().prefixed(fmt::format("Failed to parse OIDC ID token {} JSON: ", what)));
}

Result<crypto::PublicKey> public_key(OidcJwkKey const& key, Algorithm const& algorithm)
{
    auto const number = [](std::optional<std::string> const& text) {
        return text ? base64url_decode(*text) : fail(ErrorCode::Invalid, "a number is missing");
    };
    if (algorithm.curve.empty())
        return crypto::PublicKey::rsa(TRY(number(key.n)), TRY(number(key.e)));
    if (key.crv != algorithm.curve)
        return fail(ErrorCode::Invalid, "another curve");
    Bytes const x = TRY(number(key.x)), y = TRY(number(key.y));
    return algorithm.curve == "P-256" ? crypto::PublicKey::p256(x, y) : crypto::PublicKey::p384(x, y);
}

Result<void> check_signature(OidcJwtHeader const& header, std::vector<OidcJwkKey> const& keys, std::string_view message,
    std::string_view signature)
{
    auto const* const algorithm = std::ranges::find(ALGORITHMS, header.alg, &Algorithm::name);
    if (algorithm == ALGORITHMS.end())
        return fail(ErrorCode::Invalid, fmt::format("Unsupported OIDC JWT signing algorithm: '{}'", header.alg));
    bool is_any = false;
    for (OidcJwkKey const& key : keys) {
        if (key.kty != algorithm->key_type || key.use.value_or("sig") != "sig" || (header.kid && key.kid != header.kid))
            continue;
        is_any = true;
        auto const opened = public_key(key, *algorithm);
        if (opened && opened->verify(algorithm->scheme, bytes_of(message), bytes_of(signature)))
            return {};
    }
    return fail(ErrorCode::Invalid,
        is_any ? fmt::format("OIDC ID token {} cryptographic signature verification failed", header.alg)
               : fmt::format(
                   "No matching {} signing key found in OIDC JWKS for kid {}", algorithm->key_type, shown(header.kid)));
}

} // namespace

Result<OidcIdTokenClaims> verify_oidc_id_token(std::string_view id_token, std::string_view expected_issuer,
    std::string_view expected_client_id, std::optional<std::string> const& expected_nonce,
    std::vector<OidcJwkKey> const& jwks_keys, int64_t now_unix)
{
    auto const segments = text::split(id_token, ".");
    if (segments.size() != 3)
        return fail(ErrorCode::Invalid,
            fmt::format("Invalid OIDC ID token: expected 3 dot-separated segments, got {}", segments.size()));
    auto const header = TRY(parsed<OidcJwtHeader>(segments[0], "header"));
    if (text::equals_ignoring_ascii_case(header.alg, "none") || text::trim(header.alg).empty())
        return fail(ErrorCode::Invalid, fmt::format("Unsupported or insecure OIDC JWT algorithm: '{}'", header.alg));
    std::string const signature = TRY(decoded(segments[2], "signature"));
    TRY(check_signature(header, jwks_keys, id_token.substr(0, segments[0].size() + 1 + segments[1].size()), signature));

    auto claims = TRY(parsed<OidcIdTokenClaims>(segments[1], "claims"));
    if (text::trim_end_chars(claims.iss, "/") != text::trim_end_chars(expected_issuer, "/"))
        return fail(ErrorCode::Invalid,
            fmt::format("OIDC issuer mismatch: expected '{}', got '{}'", expected_issuer, claims.iss));
    if (!is_one_of(expected_client_id, claims.aud.texts))
        return fail(ErrorCode::Invalid,
            fmt::format("OIDC audience mismatch: expected '{}', got {}", expected_client_id, claims.aud.shown));
    if (claims.azp && *claims.azp != expected_client_id)
        return fail(ErrorCode::Invalid,
            fmt::format("OIDC ID token was made for '{}', not for '{}'", *claims.azp, expected_client_id));
    if (now_unix >= claims.exp)
        return fail(
            ErrorCode::Invalid, fmt::format("OIDC ID token has expired (exp: {}, now: {})", claims.exp, now_unix));
    if (claims.iat > now_unix && claims.iat - now_unix > MOST_SECONDS_AHEAD)
        return fail(ErrorCode::Invalid,
            fmt::format("OIDC ID token issued in the future (iat: {}, now: {})", claims.iat, now_unix));
    if (expected_nonce && claims.nonce != expected_nonce)
        return fail(ErrorCode::Invalid,
            fmt::format("OIDC nonce mismatch: expected {}, got {}", shown(expected_nonce), shown(claims.nonce)));
    return claims;
}

} // namespace vembra::enterprise::oidc
