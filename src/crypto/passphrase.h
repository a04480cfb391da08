#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <string_view>

namespace vembra::crypto {

// A key that only a passphrase opens, for the place that the associated data names. What trying one passphrase costs is
// fixed: with other costs no passphrase would open what it has sealed before.
struct PassphraseSeal {
    static constexpr std::string_view ALGORITHM = "Argon2id + XChaCha20-Poly1305";
    static constexpr uint32_t MEMORY_KIB = 65'536;
    static constexpr uint32_t PASSES = 3;
    static constexpr uint32_t LANES = 4;

    Bytes salt;
    Bytes nonce;
    Bytes sealed;

    static Result<PassphraseSeal> make(std::string_view passphrase, SecretBytes const& key, ByteView associated_data);
    Result<SecretBytes> open(std::string_view passphrase, ByteView associated_data) const;
};

} // namespace vembra::crypto
