#pragma once

#include "base/hex.h"

#include <string>
#include <utility>
#include <vector>

namespace vembra::test {

// A ZIP archive with these entries (name, content), in this order.
Bytes make_zip(std::vector<std::pair<std::string, std::string>> const& entries);

} // namespace vembra::test
