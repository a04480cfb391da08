#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <optional>
#include <string_view>

namespace vembra::updater {

// Keys and signatures as release tools write them: hexadecimal, Base64, or a minisign file, also that in Base64.
Result<Bytes> parse_update_public_key(std::string_view);
Result<Bytes> parse_update_signature(std::string_view);

Result<void> verify_digest(ByteView data, std::string_view sha256_hex);

// Whether the maker vouches for these bytes: the signature is one of the whole file, in minisign's older form.
Result<void> verify_update_artifact(ByteView data, std::optional<std::string_view> sha256_hex,
    std::optional<std::string_view> signature, std::string_view public_key);

} // namespace vembra::updater
