#include "enterprise/sign_in/id_token.h"
#include "support/identity_provider.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise::oidc;

static constexpr int64_t NOW = 1'800'000'000;

static std::string claims(std::string_view more = "", std::string_view audience = R"("desktop")", int64_t exp = NOW + 1,
    int64_t iat = NOW, std::string_view issuer = "https://id.example/")
{
    return fmt::format(R"({{"iss":"{}","sub":"ann","aud":{},"exp":{},"iat":{}{}}})", issuer, audience, exp, iat, more);
}

static std::vector<OidcJwkKey> keys(std::string const& list)
{
    return records::deserialize<OidcJwksResponse>("{\"keys\":[" + list + "]}").value().keys;
}

TEST(IdToken, WhatItMustSayAndWhatMakesItVoid)
{
    test::TokenKey const key = test::TokenKey::p256();
    auto const known = keys(key.jwk("k"));
    struct Case {
        std::string claims;
        std::string message; // of the refusal
        std::optional<std::string> nonce = {};
    };
    for (Case const& each : std::vector<Case> {
             {claims(), ""},
             {claims("", R"(["other","desktop"])"), ""},
             {claims(R"(,"nonce":"n")"), "", "n"},
             {claims("", R"("desktop")", NOW + 1, NOW + 300), ""},
             {claims("", R"("desktop")", NOW + 1, NOW + 301),
                 "OIDC ID token issued in the future (iat: 1800000301, now: 1800000000)"},
             {claims("", R"("desktop")", NOW), "OIDC ID token has expired (exp: 1800000000, now: 1800000000)"},
             {claims(R"(,"azp":"desktop")"), ""},
             {claims(R"(,"azp":"other")", R"(["other","desktop"])"),
                 "OIDC ID token was made for 'other', not for 'desktop'"},
             {claims("", "7"), "OIDC audience mismatch: expected 'desktop', got 7"},
             {claims("", R"(["other"])"), R"(OIDC audience mismatch: expected 'desktop', got Array [String("other")])"},
             {claims("", R"("desktop")", NOW + 1, NOW, "https://ID.example"),
                 "OIDC issuer mismatch: expected 'https://id.example', got 'https://ID.example'"},
             {claims(), R"(OIDC nonce mismatch: expected Some("n"), got None)", "n"},
             {"{}", "Failed to parse OIDC ID token claims JSON: missing field `iss`"},
         }) {
        auto const result = verify_oidc_id_token(
            key.token(each.claims, "ES256", "k"), "https://id.example", "desktop", each.nonce, known, NOW);
        EXPECT_EQ(
            result ? "" : result.error().message.substr(0, std::max<size_t>(each.message.size(), 1)), each.message);
    }
}

TEST(IdToken, OnlyAKnownKeysSignatureCounts)
{
    test::TokenKey const curve = test::TokenKey::p256(), rsa = test::TokenKey::rsa(), weak = test::TokenKey::rsa(1024);
    auto const check = [](std::string const& token, std::string const& jwks) {
        auto const result = verify_oidc_id_token(token, "https://id.example", "desktop", {}, keys(jwks), NOW);
        return result ? "" : result.error().message;
    };
    std::string const good = rsa.token(claims(), "RS256", "k");
    EXPECT_EQ(check(good, rsa.jwk("k")), "");
    EXPECT_EQ(check(good, test::TokenKey::rsa().jwk("k") + "," + rsa.jwk("k")), ""); // the second one fits
    EXPECT_EQ(
        check(good, test::TokenKey::rsa().jwk("k")), "OIDC ID token RS256 cryptographic signature verification failed");
    std::string const missing = R"(No matching RSA signing key found in OIDC JWKS for kid Some("k"))";
    EXPECT_EQ(check(good, rsa.jwk("other")), missing);
    EXPECT_EQ(check(good, rsa.jwk("k", R"(,"use":"enc")")), missing);
    EXPECT_EQ(check(good, curve.jwk("k")), missing);
    EXPECT_NE(check(weak.token(claims(), "RS256", "k"), weak.jwk("k")), "");
    // A key of one kind is never used as one of another, and no text makes a signature needless.
    EXPECT_EQ(
        check(rsa.token(claims(), "HS256", "k"), rsa.jwk("k")), "Unsupported OIDC JWT signing algorithm: 'HS256'");
    EXPECT_EQ(
        check(rsa.token(claims(), "nOnE", "k"), rsa.jwk("k")), "Unsupported or insecure OIDC JWT algorithm: 'nOnE'");
    std::string altered = good;
    altered[good.find('.') + 5] ^= 1;
    EXPECT_NE(check(altered, rsa.jwk("k")), "");
    EXPECT_EQ(check("a.b", ""), "Invalid OIDC ID token: expected 3 dot-separated segments, got 2");
}
