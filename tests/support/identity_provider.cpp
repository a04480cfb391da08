#include "support/identity_provider.h"

#include "auth/pkce.h"
#include "base/time.h"

#include <fmt/format.h>
#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <stdexcept>

namespace vembra::test {

using auth::pkce::base64url_encode;

TokenKey::TokenKey(evp_pkey_st* key)
    : m_key(key, ::EVP_PKEY_free)
{
    if (!key)
        throw std::runtime_error("no key");
}

TokenKey TokenKey::rsa(int bits)
{
    return TokenKey(::EVP_RSA_gen(unsigned(bits)));
}

TokenKey TokenKey::p256()
{
    return TokenKey(::EVP_EC_gen("P-256"));
}

static std::string number(EVP_PKEY const* key, char const* name, size_t width = 0)
{
    BIGNUM* value = nullptr;
    ::EVP_PKEY_get_bn_param(key, name, &value);
    Bytes bytes(width ? width : size_t(BN_num_bytes(value)));
    ::BN_bn2binpad(value, bytes.data(), int(bytes.size()));
    ::BN_free(value);
    return base64url_encode(bytes);
}

std::string TokenKey::jwk(std::string_view kid, std::string_view more) const
{
    EVP_PKEY const* const key = m_key.get();
    std::string const numbers = ::EVP_PKEY_is_a(key, "RSA") == 1
        ? fmt::format(
            R"("kty":"RSA","n":"{}","e":"{}")", number(key, OSSL_PKEY_PARAM_RSA_N), number(key, OSSL_PKEY_PARAM_RSA_E))
        : fmt::format(R"("kty":"EC","crv":"P-256","x":"{}","y":"{}")", number(key, OSSL_PKEY_PARAM_EC_PUB_X, 32),
            number(key, OSSL_PKEY_PARAM_EC_PUB_Y, 32));
    return fmt::format(R"({{{},"kid":"{}"{}}})", numbers, kid, more);
}

std::string TokenKey::token(std::string_view claims, std::string_view alg, std::string_view kid) const
{
    std::string const message = base64url_encode(bytes_of(fmt::format(R"({{"alg":"{}","kid":"{}"}})", alg, kid))) + "."
        + base64url_encode(bytes_of(claims));
    std::unique_ptr<EVP_MD_CTX, decltype(&::EVP_MD_CTX_free)> const context(::EVP_MD_CTX_new(), ::EVP_MD_CTX_free);
    Bytes signature(1024);
    size_t size = signature.size();
    ::EVP_DigestSignInit(context.get(), nullptr, ::EVP_sha256(), nullptr, m_key.get());
    ::EVP_DigestSign(context.get(), signature.data(), &size, bytes_of(message).data(), message.size());
    signature.resize(size);
    if (::EVP_PKEY_is_a(m_key.get(), "EC") == 1) { // two numbers side by side
        uint8_t const* at = signature.data();
        std::unique_ptr<ECDSA_SIG, decltype(&::ECDSA_SIG_free)> const numbers(
            ::d2i_ECDSA_SIG(nullptr, &at, long(size)), ::ECDSA_SIG_free);
        signature.assign(64, 0);
        ::BN_bn2binpad(::ECDSA_SIG_get0_r(numbers.get()), signature.data(), 32);
        ::BN_bn2binpad(::ECDSA_SIG_get0_s(numbers.get()), signature.data() + 32, 32);
    }
    return message + "." + base64url_encode(signature);
}

IdentityProvider::IdentityProvider()
    : m_key(TokenKey::p256())
{
    m_server.set("/.well-known/openid-configuration",
        {.body =
                fmt::format(R"({{"issuer":"{0}","authorization_endpoint":"{0}/authorize","token_endpoint":"{0}/token",)"
                            R"("userinfo_endpoint":"{0}/userinfo","jwks_uri":"{0}/jwks"}})",
                    issuer())});
    m_server.answer_with("/token", [this](std::string const&) { return token(); });
}

HttpServer::Answer IdentityProvider::token() const
{
    int64_t const now = now_ms() / SECOND_MS;
    std::string const claims =
        fmt::format(R"({{"iss":"{}","aud":"desktop","iat":{},"exp":{},{}}})", issuer(), now, now + 600, m_claims);
    return {.body = fmt::format(R"({{"access_token":"access-1","refresh_token":"refresh-1","id_token":"{}"}})",
                m_key.token(claims, "ES256", "k1"))};
}

} // namespace vembra::test
