#pragma once

#include "base/time.h"
#include "records/activity.h"
#include "storage/search/question_words.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace vembra::mcp::tools {

// The time that a query speaks of, as people say it ("yesterday", "last friday", "from 14 to 20 December") or as
// assistants write it: "2026-12-10", "2026-12", "2026-12-10 14:30", "2026-12-14 to 2026-12-20".
struct AskedTime {
    int64_t start_ms;
    int64_t end_ms;
    storage::QuestionWords words = {}; // what else the query looks for

    bool touches(records::ActivitySession const& session) const
    {
        return session.start_time < end_ms && session.end_time > start_ms;
    }
    bool holds(int64_t ms) const { return ms >= start_ms && ms < end_ms; }
};
std::optional<AskedTime> asked_time(std::string_view query, int64_t now_ms, TimeZone const&);

} // namespace vembra::mcp::tools
