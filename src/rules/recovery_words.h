#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace vembra::rules {

// The published lists of words that wallets are opened again with, a bit for each: ten languages', and one for backups
// in several shares. The build writes the table.
using WordLists = uint16_t;
constexpr size_t LIST_OF_SHARES = 10;

WordLists lists_with(std::string_view word); // in any case
std::optional<uint16_t> place_in_list(std::string_view word, size_t list);

} // namespace vembra::rules
