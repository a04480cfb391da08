#pragma once

#include "base/time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::rag {

// The time that a question speaks of: "3 days ago", "last friday", "this quarter". Either all is known or nothing.
struct TemporalWindow {
    std::optional<int64_t> start_ms;
    std::optional<int64_t> end_ms;
    std::optional<std::string> label;
    bool long_horizon = false; // coarse, or several days back

    bool operator==(TemporalWindow const&) const = default;
};

TemporalWindow parse_temporal_window(std::string_view question, int64_t now_ms, TimeZone const& zone);

} // namespace vembra::rag
