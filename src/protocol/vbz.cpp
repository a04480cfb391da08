#include "protocol/vbz.h"

#include "crypto/aead.h"
#include "crypto/hash.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>
#include <zstd.h>

namespace vembra::protocol::vbz {

// The header's parts, by where they begin. Numbers have their lowest byte first.
constexpr std::string_view MAGIC = "VBZ1";
constexpr size_t VERSION_AT = 4;
constexpr size_t FLAGS_AT = 6;
constexpr size_t LENGTH_AT = 8; // of the payload as JSON
constexpr size_t NONCE_AT = 16;
constexpr size_t DIGEST_AT = 28; // of the same
constexpr size_t HEADER_SIZE = 60;

constexpr uint64_t VERSION = 1;
constexpr uint64_t COMPRESSED = 1;
constexpr uint64_t ENCRYPTED = 2;
constexpr uint64_t MOST_PAYLOAD_BYTES = 64 * 1024 * 1024;

static void write_number(Bytes& header, size_t at, size_t end, uint64_t value)
{
    for (; at < end; ++at, value >>= 8)
        header[at] = uint8_t(value);
}

static uint64_t read_number(ByteView header, size_t at, size_t end)
{
    uint64_t value = 0;
    while (end > at)
        value = value << 8 | header[--end];
    return value;
}

static Result<Bytes> compress(std::string_view json, int level)
{
    Bytes compressed(ZSTD_compressBound(json.size()));
    size_t const size = ZSTD_compress(compressed.data(), compressed.size(), json.data(), json.size(), level);
    if (ZSTD_isError(size))
        return fail(fmt::format("zstd compression failed: {}", ZSTD_getErrorName(size)));
    compressed.resize(size);
    return compressed;
}

static Result<Bytes> decompress(ByteView compressed, uint64_t expected_size)
{
    constexpr uint64_t LEAST = 1024;
    Bytes json(std::max(expected_size, LEAST));
    size_t const size = ZSTD_decompress(json.data(), json.size(), compressed.data(), compressed.size());
    if (ZSTD_isError(size))
        return fail(ErrorCode::Unreadable, fmt::format("zstd decompression failed: {}", ZSTD_getErrorName(size)));
    json.resize(size);
    return json;
}

static Error too_large(uint64_t size)
{
    return {ErrorCode::TooLarge,
        fmt::format(
            "Uncompressed VBZ payload size ({} bytes) exceeds safe limit of {} bytes", size, MOST_PAYLOAD_BYTES)};
}

Result<SealedText> seal_text(std::string_view text, SecretBytes const& key, int zstd_level)
{
    crypto::Digest const digest = crypto::blake3(bytes_of(text));
    Bytes const compressed = TRY(compress(text, zstd_level));

    Bytes header(HEADER_SIZE);
    std::ranges::copy(MAGIC, header.begin());
    write_number(header, VERSION_AT, FLAGS_AT, VERSION);
    write_number(header, FLAGS_AT, LENGTH_AT, COMPRESSED | ENCRYPTED);
    write_number(header, LENGTH_AT, NONCE_AT, text.size());
    std::ranges::copy(SecretBytes::random(crypto::AEAD_NONCE_SIZE).view(), header.begin() + NONCE_AT);
    std::ranges::copy(digest, header.begin() + DIGEST_AT);

    ByteView const nonce = ByteView(header).subspan(NONCE_AT, crypto::AEAD_NONCE_SIZE);
    Bytes const sealed = TRY(crypto::aead_seal_with_nonce(key.view(), nonce, compressed, header));
    header.insert(header.end(), sealed.begin(), sealed.end());
    return SealedText {std::move(header), hex_encode(digest), compressed.size()};
}

Result<EncodedBundle> encode_bundle(VbzPayload const& payload, SecretBytes const& vault_key, int zstd_level)
{
    std::string const json = records::serialize(payload);
    if (json.size() > MOST_PAYLOAD_BYTES)
        return fail(too_large(json.size()));
    SealedText sealed = TRY(seal_text(json, vault_key, zstd_level));
    size_t const compressed = sealed.compressed_size;
    return EncodedBundle {.archive = std::move(sealed.archive),
        .payload_blake3 = std::move(sealed.blake3),
        .payload_size = json.size(),
        .compressed_size = compressed,
        .compression_ratio = compressed == 0 ? 1 : float(double(json.size()) / double(compressed))};
}

Result<Bytes> open_text(ByteView archive, SecretBytes const& key)
{
    auto const unreadable = [](std::string message) { return fail(ErrorCode::Unreadable, std::move(message)); };
    if (archive.size() < HEADER_SIZE)
        return unreadable("Payload too short to contain valid VBZ header");
    ByteView const header = archive.first(HEADER_SIZE);
    if (!text_of(header).starts_with(MAGIC))
        return unreadable("Invalid VBZ magic header");
    if (uint64_t const version = read_number(header, VERSION_AT, FLAGS_AT); version != VERSION)
        return unreadable(fmt::format("Unsupported VBZ version: {}", version));
    uint64_t const size = read_number(header, LENGTH_AT, NONCE_AT);
    if (size > MOST_PAYLOAD_BYTES)
        return fail(too_large(size));
    uint64_t const flags = read_number(header, FLAGS_AT, LENGTH_AT);
    if (!(flags & ENCRYPTED))
        return unreadable("Unencrypted .vbz bundles are rejected when encryption is required");

    auto opened = crypto::aead_open_with_nonce(
        key.view(), header.subspan(NONCE_AT, crypto::AEAD_NONCE_SIZE), archive.subspan(HEADER_SIZE), header);
    if (!opened)
        return fail(
            ErrorCode::Locked, "Decryption failed or invalid DEK authentication tag: " + opened.error().message);
    Bytes text = flags & COMPRESSED ? TRY(decompress(*opened, size)) : std::move(*opened);
    if (!std::ranges::equal(crypto::blake3(text), header.subspan(DIGEST_AT)))
        return unreadable("BLAKE3 payload integrity verification mismatch");
    return text;
}

Result<VbzPayload> decode_bundle(ByteView archive, SecretBytes const& vault_key)
{
    Bytes const json = TRY(open_text(archive, vault_key));
    auto payload = records::deserialize<VbzPayload>(text_of(json));
    if (!payload)
        return fail(payload.error().prefixed("Failed to parse decoded VbzPayload: "));
    return payload;
}

} // namespace vembra::protocol::vbz
