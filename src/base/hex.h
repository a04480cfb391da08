#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<uint8_t const>;

inline ByteView bytes_of(std::string_view text)
{
    return {reinterpret_cast<uint8_t const*>(text.data()), text.size()};
}
inline std::string_view text_of(ByteView bytes)
{
    return {reinterpret_cast<char const*>(bytes.data()), bytes.size()};
}

std::string hex_encode(ByteView); // lower case
std::optional<Bytes> hex_decode(std::string_view); // white space around it is trimmed; either case

} // namespace vembra
