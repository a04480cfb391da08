#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace vembra::vector {

using DotProduct = int32_t (*)(int8_t const*, int8_t const*, size_t count);

// All ways of computing it that this processor knows, the fastest first; every one gives the same integer.
std::span<DotProduct const> dot_products();

} // namespace vembra::vector
