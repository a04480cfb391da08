#pragma once

#include "base/time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::rag {

// The time from the first to the last day or month that a text names: "30.12.", "14 to 20 December", "2026-12",
// "between Christmas and 29 December", "last week". Without a year it is the last one that has been.
struct NamedDates {
    int64_t start_ms;
    int64_t end_ms;
    bool are_days; // and none is a month, a week or a feast, which more texts speak of than are of that time
    std::string rest; // what else the text says
};
std::optional<NamedDates> named_dates(std::string_view lowered, int64_t now_ms, TimeZone const&);

} // namespace vembra::rag
