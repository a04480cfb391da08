#pragma once

#include "base/hex.h"

#include <cstdint>
#include <string_view>
#include <variant>

namespace vembra::records {

// One column of a row, on its way in or out. Texts and bytes are only looked at; monostate is NULL.
using ColumnValue = std::variant<std::monostate, int64_t, double, std::string_view, ByteView>;

} // namespace vembra::records
