#include "crypto/hash.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fmt/format.h>
#include <memory>
#include <sodium.h>

namespace vembra::crypto {

Blake3::Blake3()
{
    blake3_hasher_init(&m_state);
}

Blake3 Blake3::keyed(ByteView key)
{
    // A short key would let the hasher read past its end.
    if (key.size() != BLAKE3_KEY_LEN)
        std::abort();
    Blake3 hasher;
    blake3_hasher_init_keyed(&hasher.m_state, key.data());
    return hasher;
}

Blake3 Blake3::derive_key(std::string_view context)
{
    Blake3 hasher;
    blake3_hasher_init_derive_key_raw(&hasher.m_state, context.data(), context.size());
    return hasher;
}

Blake3& Blake3::update(ByteView bytes)
{
    blake3_hasher_update(&m_state, bytes.data(), bytes.size());
    return *this;
}

Digest Blake3::finish() const
{
    Digest digest;
    blake3_hasher_finalize(&m_state, digest.data(), digest.size());
    return digest;
}

Digest blake3(ByteView bytes)
{
    return Blake3().update(bytes).finish();
}

std::string blake3_hex(ByteView bytes)
{
    return hex_encode(blake3(bytes));
}

SecretBytes derive_key(std::string_view context, ByteView key_material)
{
    Blake3 hasher = Blake3::derive_key(context);
    hasher.update(key_material);
    SecretBytes key(BLAKE3_OUT_LEN);
    blake3_hasher_finalize(&hasher.m_state, key.data(), key.size());
    sodium_memzero(&hasher.m_state, sizeof(hasher.m_state));
    return key;
}

Digest sha256(ByteView bytes)
{
    Digest digest;
    crypto_hash_sha256(digest.data(), bytes.data(), bytes.size());
    return digest;
}

std::array<uint8_t, 64> sha512(ByteView bytes)
{
    std::array<uint8_t, 64> digest {};
    crypto_hash_sha512(digest.data(), bytes.data(), bytes.size());
    return digest;
}

Result<Digest> sha256_file(std::filesystem::path const& path)
{
    auto const failure = [&] {
        return fail(ErrorCode::Io, fmt::format("{}: {}", path.string(), std::strerror(errno)));
    };
    std::unique_ptr<FILE, int (*)(FILE*)> const file(std::fopen(path.c_str(), "rbe"), std::fclose);
    if (!file)
        return failure();
    crypto_hash_sha256_state state;
    crypto_hash_sha256_init(&state);
    Bytes buffer(256 * 1024);
    while (size_t const count = std::fread(buffer.data(), 1, buffer.size(), file.get()))
        crypto_hash_sha256_update(&state, buffer.data(), count);
    if (std::ferror(file.get()))
        return failure();
    Digest digest;
    crypto_hash_sha256_final(&state, digest.data());
    return digest;
}

} // namespace vembra::crypto
