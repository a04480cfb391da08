#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace vembra::storage {
class Connection;

// The word of the passages that is nearest to one that none of them holds: one or two slips away, and with the same
// first letter. Of two equally near the more frequent; empty when there is none.
Result<std::string> nearest_word(Connection&, std::string_view written);

} // namespace vembra::storage
