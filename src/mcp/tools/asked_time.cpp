#include "mcp/tools/asked_time.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/named_dates.h"
#include "rag/query/named_hours.h"
#include "rag/query/own_work.h"

#include <algorithm>

namespace vembra::mcp::tools {

namespace {
constexpr std::string_view ASKING[] = {"between", "since", "until", "window", "windows", "open", "opened"};

struct Time {
    int64_t start_ms;
    int64_t end_ms;
    std::string rest; // of the text

    bool operator==(Time const& other) const { return start_ms == other.start_ms && end_ms == other.end_ms; }
};

std::optional<Time> time_in(std::string_view text, int64_t now_ms, TimeZone const& zone)
{
    static Pattern const RELATIVE(
        R"((?i)\b(?:\w+ (?:day|week|month|hour)s? ago|(?:last|past) \w+ (?:day|week|hour)s)\b)");
    auto dates = rag::named_dates(text::ascii_lower(text), now_ms, zone);
    std::string rest = dates ? dates->rest : RELATIVE.replace_all(text, "");
    if (dates && !dates->are_days)
        return Time {dates->start_ms, dates->end_ms, std::move(rest)};
    rag::ScopeDirectives scope = rag::parse_scope_directives(text, now_ms, zone);
    rag::take_named_times(now_ms, zone, scope, true);
    if (!scope.start_ms)
        return std::nullopt;
    if (auto hours = rag::named_hours(text::ascii_lower(rest)))
        rest = std::move(hours->rest);
    return Time {*scope.start_ms, scope.end_ms.value_or(now_ms + 1), std::move(rest)};
}

// "Monday to Wednesday" and "14 December until today" hold two times, of which one alone would be found.
std::optional<Time> time_between(std::string_view text, int64_t now_ms, TimeZone const& zone)
{
    static Pattern const JOINT(R"((?i)\s(?:to|until|till|through|and|bis|und|-|–)\s)");
    constexpr size_t MOST_TRIED = 20; // in a text that was pasted, each would be looked at with all of it
    std::optional<Time> whole = time_in(text, now_ms, zone);
    auto joints = whole ? JOINT.find_all(text) : std::vector<Pattern::Match>();
    joints.resize(std::min(joints.size(), MOST_TRIED));
    for (Pattern::Match const& joint : joints) {
        auto from = time_in(text.substr(0, joint.begin(text)), now_ms, zone);
        auto const to = time_in(text.substr(joint.end(text)), now_ms, zone);
        if (!from || !to || (*whole != *from && *whole != *to))
            continue;
        if (from->start_ms > to->start_ms) // a weekday is the last one that has been
            from->start_ms = zone.start_of_day(from->start_ms, -7);
        return Time {
            std::min(from->start_ms, to->start_ms), std::max(from->end_ms, to->end_ms), from->rest + " " + to->rest};
    }
    return whole;
}
} // namespace

std::optional<AskedTime> asked_time(std::string_view query, int64_t now_ms, TimeZone const& zone)
{
    static Pattern const CLOCK(R"(\b(\d{1,2}):(\d{2})\b)");
    auto const time = time_between(query, now_ms, zone);
    if (!time) // "5:44" alone may be anything
        return std::nullopt;
    AskedTime asked {time->start_ms, time->end_ms};
    std::optional<int64_t> first;
    int64_t last = 0;
    std::string const rest = CLOCK.replace_all(time->rest, [&](Pattern::Match const& match) {
        CivilTime clock = zone.civil(zone.start_of_day(time->start_ms));
        clock.hour = text::number<int>(match[1]).value_or(0);
        clock.minute = text::number<int>(match[2]).value_or(0);
        last = zone.ms(clock) + MINUTE_MS;
        first = std::min(first.value_or(last), last - MINUTE_MS);
        return std::string();
    });
    if (first) {
        asked.start_ms = *first;
        asked.end_ms = last;
    }
    if (storage::has_subject(rest))
        asked.words = storage::question_words(rest);
    rag::drop_time_and_work(true, asked.words);
    std::erase_if(asked.words, [](storage::QuestionWord const& word) { return is_one_of(word.written, ASKING); });
    return asked;
}

} // namespace vembra::mcp::tools
