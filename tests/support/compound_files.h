#pragma once

#include "base/hex.h"

#include <string>
#include <utility>
#include <vector>

namespace vembra::test {

// An old office file with these streams (name, content).
Bytes make_compound_file(std::vector<std::pair<std::string, std::string>> const& streams);

std::string little_endian_bytes(uint64_t value, size_t width);

} // namespace vembra::test
