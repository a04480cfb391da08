#include "crypto/public_key.h"

#include <array>
#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/x509.h>

namespace vembra::crypto {

namespace {

template <auto release> struct Release {
    template <typename T> void operator()(T* thing) const { release(thing); }
};
template <typename T, auto release> using Owned = std::unique_ptr<T, Release<release>>;

constexpr int LEAST_RSA_BITS = 2048;
constexpr int MOST_RSA_BITS = 8192;

std::string why()
{
    std::array<char, 256> text {};
    ::ERR_error_string_n(::ERR_get_error(), text.data(), text.size());
    ::ERR_clear_error();
    return text.data();
}

evp_pkey_st* key_from(char const* kind, OSSL_PARAM_BLD* parts)
{
    Owned<OSSL_PARAM, OSSL_PARAM_free> const parameters(::OSSL_PARAM_BLD_to_param(parts));
    Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> const context(::EVP_PKEY_CTX_new_from_name(nullptr, kind, nullptr));
    EVP_PKEY* key = nullptr;
    if (!parameters || !context || ::EVP_PKEY_fromdata_init(context.get()) != 1
        || ::EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get()) != 1)
        return nullptr;
    return key;
}

evp_pkey_st* key_on_curve(char const* curve, size_t width, ByteView x, ByteView y)
{
    if (x.size() != width || y.size() != width)
        return nullptr;
    Bytes point {4}; // both numbers follow
    point.insert(point.end(), x.begin(), x.end());
    point.insert(point.end(), y.begin(), y.end());
    Owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> const parts(::OSSL_PARAM_BLD_new());
    ::OSSL_PARAM_BLD_push_utf8_string(parts.get(), OSSL_PKEY_PARAM_GROUP_NAME, curve, 0);
    ::OSSL_PARAM_BLD_push_octet_string(parts.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size());
    return key_from("EC", parts.get());
}

struct Scheme {
    char const* kind;
    EVP_MD const* (*digest)();
    char const* curve;
    int bits;
};
Scheme scheme_of(SignatureScheme scheme)
{
    switch (scheme) {
    case SignatureScheme::RsaSha256:
        return {"RSA", ::EVP_sha256, nullptr, 0};
    case SignatureScheme::RsaSha384:
        return {"RSA", ::EVP_sha384, nullptr, 0};
    case SignatureScheme::RsaSha512:
        return {"RSA", ::EVP_sha512, nullptr, 0};
    case SignatureScheme::EcdsaP256Sha256:
        return {"EC", ::EVP_sha256, "prime256v1", 256};
    case SignatureScheme::EcdsaP384Sha384:
        return {"EC", ::EVP_sha384, "secp384r1", 384};
    }
    return {};
}

bool is_for(EVP_PKEY const* key, Scheme const& scheme)
{
    if (::EVP_PKEY_is_a(key, scheme.kind) != 1)
        return false;
    if (!scheme.curve)
        return ::EVP_PKEY_get_bits(key) >= LEAST_RSA_BITS && ::EVP_PKEY_get_bits(key) <= MOST_RSA_BITS;
    std::array<char, 32> curve {};
    return ::EVP_PKEY_get_group_name(key, curve.data(), curve.size(), nullptr) == 1
        && std::string_view(curve.data()) == scheme.curve;
}

} // namespace

PublicKey::PublicKey(evp_pkey_st* key)
    : m_key(key, ::EVP_PKEY_free)
{
}

Result<PublicKey> PublicKey::rsa(ByteView modulus, ByteView exponent)
{
    Owned<BIGNUM, BN_free> const n(::BN_bin2bn(modulus.data(), int(modulus.size()), nullptr));
    Owned<BIGNUM, BN_free> const e(::BN_bin2bn(exponent.data(), int(exponent.size()), nullptr));
    if (!n || ::BN_num_bits(n.get()) < LEAST_RSA_BITS || ::BN_num_bits(n.get()) > MOST_RSA_BITS)
        return fail(ErrorCode::Invalid, "an RSA key must have 2048 to 8192 bits");
    Owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> const parts(::OSSL_PARAM_BLD_new());
    ::OSSL_PARAM_BLD_push_BN(parts.get(), OSSL_PKEY_PARAM_RSA_N, n.get());
    ::OSSL_PARAM_BLD_push_BN(parts.get(), OSSL_PKEY_PARAM_RSA_E, e.get());
    evp_pkey_st* const key = key_from("RSA", parts.get());
    return key ? Result<PublicKey>(PublicKey(key)) : fail(ErrorCode::Invalid, why());
}

Result<PublicKey> PublicKey::p256(ByteView x, ByteView y)
{
    evp_pkey_st* const key = key_on_curve("prime256v1", 32, x, y);
    return key ? Result<PublicKey>(PublicKey(key)) : fail(ErrorCode::Invalid, "no point of P-256");
}

Result<PublicKey> PublicKey::p384(ByteView x, ByteView y)
{
    evp_pkey_st* const key = key_on_curve("secp384r1", 48, x, y);
    return key ? Result<PublicKey>(PublicKey(key)) : fail(ErrorCode::Invalid, "no point of P-384");
}

Result<PublicKey> PublicKey::of_certificate(ByteView der)
{
    uint8_t const* at = der.data();
    Owned<X509, X509_free> const certificate(::d2i_X509(nullptr, &at, long(der.size())));
    if (!certificate)
        return fail(ErrorCode::Invalid, why());
    evp_pkey_st* const key = ::X509_get_pubkey(certificate.get());
    return key ? Result<PublicKey>(PublicKey(key)) : fail(ErrorCode::Invalid, why());
}

bool PublicKey::verify(SignatureScheme which, ByteView message, ByteView signature) const
{
    Scheme const scheme = scheme_of(which);
    if (!scheme.curve)
        return verify_der(which, message, signature);
    size_t const width = size_t(scheme.bits) / 8;
    if (signature.size() != 2 * width)
        return false;
    Owned<ECDSA_SIG, ECDSA_SIG_free> const numbers(::ECDSA_SIG_new());
    if (!numbers
        || ::ECDSA_SIG_set0(numbers.get(), ::BN_bin2bn(signature.data(), int(width), nullptr),
               ::BN_bin2bn(signature.data() + width, int(width), nullptr))
            != 1)
        return false;
    uint8_t* der = nullptr;
    int const size = ::i2d_ECDSA_SIG(numbers.get(), &der);
    if (size <= 0)
        return false;
    Bytes const encoded(der, der + size);
    ::OPENSSL_free(der);
    return verify_der(which, message, encoded);
}

bool PublicKey::verify_der(SignatureScheme which, ByteView message, ByteView signature) const
{
    Scheme const scheme = scheme_of(which);
    if (!is_for(m_key.get(), scheme))
        return false;
    Owned<EVP_MD_CTX, EVP_MD_CTX_free> const context(::EVP_MD_CTX_new());
    bool const is_good = context
        && ::EVP_DigestVerifyInit(context.get(), nullptr, scheme.digest(), nullptr, m_key.get()) == 1
        && ::EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(), message.size()) == 1;
    ::ERR_clear_error();
    return is_good;
}

} // namespace vembra::crypto
