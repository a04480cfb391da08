#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <cstdint>
#include <memory>

struct evp_pkey_st;

// Somebody else's key, by which one sees what they have signed. Identity providers use these.
namespace vembra::crypto {

enum class SignatureScheme : uint8_t { RsaSha256, RsaSha384, RsaSha512, EcdsaP256Sha256, EcdsaP384Sha384 };

class PublicKey {
public:
    // Numbers are big-endian and unsigned, as JSON Web Keys have them. An RSA key of less than 2048 bits is refused.
    static Result<PublicKey> rsa(ByteView modulus, ByteView exponent);
    static Result<PublicKey> p256(ByteView x, ByteView y);
    static Result<PublicKey> p384(ByteView x, ByteView y);
    static Result<PublicKey> of_certificate(ByteView der); // whoever issued it, and whenever it ends

    // False also when the key is of another kind than the scheme. ECDSA's two numbers stand side by side.
    bool verify(SignatureScheme, ByteView message, ByteView signature) const;
    // The same with the two numbers in DER, as some write them.
    bool verify_der(SignatureScheme, ByteView message, ByteView signature) const;

private:
    explicit PublicKey(evp_pkey_st*);
    std::shared_ptr<evp_pkey_st> m_key;
};

} // namespace vembra::crypto
