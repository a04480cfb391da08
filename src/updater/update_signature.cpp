#include "updater/update_signature.h"

#include "base/base64.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/signature.h"

#include <fmt/format.h>
#include <vector>

namespace vembra::updater {

constexpr size_t KEY_SIZE = 32;
constexpr size_t SIGNATURE_SIZE = 64;
constexpr size_t MINISIGN_HEAD = 10; // two letters for the algorithm, eight bytes that name the key

static Failure refuse(std::string message)
{
    return fail(ErrorCode::Invalid, std::move(message));
}

static Bytes without_head(Bytes const& bytes)
{
    return {bytes.begin() + MINISIGN_HEAD, bytes.end()};
}

// What the second line of a minisign file holds, the first being a comment.
static Result<Bytes> read_minisign_file(
    std::string_view file, std::string_view kind, std::string_view called, size_t size)
{
    auto const lines = text::lines(file);
    if (lines.size() < 2 || text::trim(lines[1]).empty())
        return refuse(fmt::format("Malformed Minisign {} block", kind));
    auto const bytes = base64_decode(text::trim(lines[1]));
    if (!bytes)
        return refuse(fmt::format("Invalid Minisign {}base64: not Base64", called));
    if (bytes->size() == size)
        return *bytes;
    if (bytes->size() == size + MINISIGN_HEAD)
        return without_head(*bytes);
    return refuse(fmt::format("Unexpected Minisign {}decoded length {}", called, bytes->size()));
}

Result<Bytes> parse_update_public_key(std::string_view text)
{
    auto const read_file = [](std::string_view file) {
        return read_minisign_file(file, "public key", "public key ", KEY_SIZE);
    };
    text = text::trim(text);
    if (auto const key = hex_decode(text)) {
        if (key->size() != KEY_SIZE)
            return refuse("Invalid Ed25519 public key hex length");
        return *key;
    }
    if (text::contains(text, '\n'))
        return read_file(text);
    auto const bytes = base64_decode(text);
    if (!bytes)
        return refuse("Invalid update Ed25519 public key format");
    if (bytes->size() == KEY_SIZE + MINISIGN_HEAD && text_of(*bytes).starts_with("Ed"))
        return without_head(*bytes);
    if (!text::is_valid(text_of(*bytes)))
        return refuse("Invalid update Ed25519/Minisign public key encoding");
    return read_file(text_of(*bytes));
}

Result<Bytes> parse_update_signature(std::string_view text)
{
    text = text::trim(text);
    if (text::contains(text, '\n'))
        return read_minisign_file(text, "signature", "", SIGNATURE_SIZE);
    if (auto const signature = hex_decode(text))
        return *signature;
    auto const bytes = base64_decode(text);
    if (!bytes)
        return refuse("Invalid update signature encoding: neither hexadecimal nor Base64");
    if (bytes->size() == SIGNATURE_SIZE + MINISIGN_HEAD)
        return without_head(*bytes);
    if (text::contains(text_of(*bytes), '\n') && text::is_valid(text_of(*bytes)))
        return parse_update_signature(text_of(*bytes));
    return *bytes;
}

Result<void> verify_digest(ByteView data, std::string_view sha256_hex)
{
    std::string const actual = hex_encode(crypto::sha256(data));
    if (!text::equals_ignoring_ascii_case(sha256_hex, actual))
        return refuse(fmt::format("Update SHA-256 mismatch: expected {}, got {}", sha256_hex, actual));
    return {};
}

Result<void> verify_update_artifact(ByteView data, std::optional<std::string_view> sha256_hex,
    std::optional<std::string_view> signature, std::string_view public_key)
{
    if (sha256_hex && !sha256_hex->empty())
        TRY(verify_digest(data, *sha256_hex));
    if (!signature || signature->empty())
        return refuse("Missing cryptographic update signature");
    Bytes const key = TRY(parse_update_public_key(public_key));
    Bytes const signature_bytes = TRY(parse_update_signature(*signature));
    if (signature_bytes.size() != SIGNATURE_SIZE)
        return refuse("Update Ed25519 signature must be 64 bytes");
    if (!crypto::verify_signature(key, data, signature_bytes))
        return refuse("Update cryptographic signature verification failed");
    return {};
}

} // namespace vembra::updater
