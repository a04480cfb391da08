#pragma once

#include "base/hex.h"
#include "support/http_server.h"

#include <memory>
#include <string>
#include <string_view>

struct evp_pkey_st;

namespace vembra::test {

// A private key of an identity provider, and what it publishes of it.
class TokenKey {
public:
    static TokenKey rsa(int bits = 2048);
    static TokenKey p256();

    std::string jwk(std::string_view kid, std::string_view more = "") const; // `more` are members of the object
    // A signed token with these claims; "alg" and "kid" are told as given.
    std::string token(std::string_view claims, std::string_view alg, std::string_view kid) const;

private:
    explicit TokenKey(evp_pkey_st*);
    std::shared_ptr<evp_pkey_st> m_key;
};

// An organisation's OpenID Connect provider on this machine: whoever is sent to its page is signed in at once.
class IdentityProvider {
public:
    IdentityProvider();

    HttpServer& server() { return m_server; }
    std::string issuer() const { return m_server.url(); }
    std::string jwks() const { return "{\"keys\":[" + m_key.jwk("k1") + "]}"; }
    // What the next token claims beside issuer, audience "desktop" and times: members of the object.
    void claim(std::string members) { m_claims = std::move(members); }
    void tell_of_user(std::string json) { m_server.set("/userinfo", {.body = std::move(json)}); }

private:
    HttpServer::Answer token() const;

    TokenKey const m_key;
    std::string m_claims = R"("sub":"ann","email":"ann@example.com","name":"Ann Example")";
    HttpServer m_server;
};

} // namespace vembra::test
