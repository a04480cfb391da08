#pragma once

#include "base/time.h"

#include <atomic>

namespace vembra::test {

// Shows the time that a test gives it, and goes on only when the test says so.
struct StoppedClock : Clock {
    explicit StoppedClock(int64_t now = 1'000'000)
        : ms(now)
    {
    }
    int64_t now_ms() const override { return ms; }
    int64_t monotonic_ns() const override { return ms * 1'000'000; }

    std::atomic<int64_t> ms; // work behind the test's back looks at it too
};

} // namespace vembra::test
