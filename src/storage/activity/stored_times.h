#pragma once

#include "base/time.h"

namespace vembra::storage {

// Early versions stored some times in seconds. `greatest_seconds` tells them from milliseconds.
constexpr int64_t stored_ms(int64_t time, int64_t greatest_seconds)
{
    return time >= 1 && time <= greatest_seconds ? time * SECOND_MS : time;
}

} // namespace vembra::storage
