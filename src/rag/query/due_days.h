#pragma once

#include "base/time.h"

#include <optional>
#include <string_view>

namespace vembra::rag {

// Until when something is due that is said at `now_ms`, by the first coming day that it names: "tomorrow", "Friday",
// "12 March", in English or in this machine's language.
std::optional<int64_t> due_time(std::string_view said, int64_t now_ms, TimeZone const&);

} // namespace vembra::rag
