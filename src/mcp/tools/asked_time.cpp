#include "mcp/tools/asked_time.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/named_dates.h"
#include "rag/query/own_work.h"

#include <algorithm>

namespace vembra::mcp::tools {

std::optional<AskedTime> asked_time(std::string_view query, int64_t now_ms, TimeZone const& zone)
{
    static Pattern const CLOCK(R"(\b(\d{1,2}):(\d{2})\b)");
    static Pattern const RELATIVE(
        R"((?i)\b(?:\w+ (?:day|week|month|hour)s? ago|(?:last|past) \w+ (?:day|week|hour)s)\b)");
    auto const number = [](std::string_view digits) { return text::number<int>(digits).value_or(0); };

    std::optional<AskedTime> asked;
    std::string rest = RELATIVE.replace_all(query, "");
    auto dates = rag::named_dates(text::ascii_lower(query), now_ms, zone);
    if (dates)
        rest = std::move(dates->rest);
    if (dates && !dates->are_days) {
        asked = {dates->start_ms, dates->end_ms};
    } else {
        rag::ScopeDirectives scope = rag::parse_scope_directives(query, now_ms, zone);
        rag::take_named_times(now_ms, zone, scope);
        if (scope.start_ms)
            asked = {*scope.start_ms, scope.end_ms.value_or(now_ms + 1)};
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
    asked->words = storage::has_subject(rest) ? storage::question_words(rest) : storage::QuestionWords();
    rag::drop_time_and_work(true, asked->words);
    return asked;
}

} // namespace vembra::mcp::tools
