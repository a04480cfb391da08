#pragma once

#include "base/time.h"

#include <cstddef>

namespace vembra::storage {

// Early versions stored some times in seconds. `greatest_seconds` tells them from milliseconds.
constexpr int64_t stored_ms(int64_t time, int64_t greatest_seconds)
{
    return time >= 1 && time <= greatest_seconds ? time * SECOND_MS : time;
}

// Lists without a limit of their caller's end here; whoever needs all pages with load_after().
inline constexpr size_t MOST_LISTED = 100'000;

} // namespace vembra::storage
