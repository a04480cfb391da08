#include "mcp/tools/asked_time.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/own_work.h"

#include <algorithm>

namespace vembra::mcp::tools {

std::optional<AskedTime> asked_time(std::string_view query, int64_t now_ms, TimeZone const& zone)
{
    static Pattern const DATE(R"(\b(\d{4})-(0[1-9]|1[0-2])(?:-(\d{2}))?\b)");
    static Pattern const CLOCK(R"(\b(\d{1,2}):(\d{2})\b)");
    auto const number = [](std::string_view digits) { return text::number<int>(digits).value_or(0); };

    std::optional<AskedTime> asked;
    auto const include = [&](int64_t start_ms, int64_t end_ms) {
        if (!asked)
            asked = {start_ms, end_ms};
        asked->start_ms = std::min(asked->start_ms, start_ms);
        asked->end_ms = std::max(asked->end_ms, end_ms);
    };
    std::string rest = DATE.replace_all(query, [&](Pattern::Match const& match) {
        int const year = number(match[1]);
        int const month = number(match[2]);
        int const day = number(match[3]);
        include(zone.ms({year, month, day ? day : 1}),
            day ? zone.ms({year, month, day + 1}) : zone.ms({year, month + 1, 1}));
        return std::string();
    });
    if (!asked) {
        rag::ScopeDirectives scope = rag::parse_scope_directives(rest, now_ms, zone);
        rag::take_named_times(now_ms, zone, scope);
        if (scope.start_ms)
            include(*scope.start_ms, scope.end_ms.value_or(now_ms + 1));
    }
    if (!asked) // "5:44" alone may be anything
        return std::nullopt;
    int64_t const day = zone.start_of_day(asked->start_ms);
    std::optional<int64_t> first;
    int64_t last = 0;
    rest = CLOCK.replace_all(rest, [&](Pattern::Match const& match) {
        CivilTime time = zone.civil(day);
        time.hour = number(match[1]);
        time.minute = number(match[2]);
        last = zone.ms(time) + MINUTE_MS;
        first = std::min(first.value_or(last), last - MINUTE_MS);
        return std::string();
    });
    if (first)
        asked = {*first, last};
    asked->rest = text::collapse_white_space(rest);
    return asked;
}

} // namespace vembra::mcp::tools
