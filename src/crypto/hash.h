#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <array>
#include <blake3.h>
#include <filesystem>
#include <string>
#include <string_view>

namespace vembra::crypto {

using Digest = std::array<uint8_t, 32>;

// BLAKE3 over data that arrives in pieces.
class Blake3 {
public:
    Blake3();
    static Blake3 keyed(ByteView key_of_32_bytes);
    static Blake3 derive_key(std::string_view context);

    Blake3& update(ByteView);
    Blake3& update(std::string_view text) { return update(bytes_of(text)); }
    Digest finish() const;

private:
    friend SecretBytes derive_key(std::string_view context, ByteView key_material);
    blake3_hasher m_state;
};

Digest blake3(ByteView);
std::string blake3_hex(ByteView);
SecretBytes derive_key(std::string_view context, ByteView key_material);

Digest sha256(ByteView);
std::array<uint8_t, 64> sha512(ByteView);
Result<Digest> sha256_file(std::filesystem::path const&);

} // namespace vembra::crypto
