#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace vembra::storage {

class Storage;

// Whole numbers that the programs keep between runs, by name.
Result<std::optional<int64_t>> get_daemon_metric(Storage&, std::string_view key);
Result<void> set_daemon_metric(Storage&, std::string_view key, int64_t value, int64_t now_ms);

} // namespace vembra::storage
