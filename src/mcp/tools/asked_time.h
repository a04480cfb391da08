#pragma once

#include "base/time.h"
#include "records/activity.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::mcp::tools {

// The time that a query speaks of, as people say it ("yesterday", "last friday") or as assistants write it:
// "2026-12-10", "2026-12", "2026-12-10 14:30".
struct AskedTime {
    int64_t start_ms;
    int64_t end_ms;
    std::string rest; // of the query, without what is written in digits

    bool touches(records::ActivitySession const& session) const
    {
        return session.start_time < end_ms && session.end_time > start_ms;
    }
    bool holds(int64_t ms) const { return ms >= start_ms && ms < end_ms; }
};
std::optional<AskedTime> asked_time(std::string_view query, int64_t now_ms, TimeZone const&);

} // namespace vembra::mcp::tools
