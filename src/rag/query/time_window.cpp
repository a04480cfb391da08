#include "rag/query/time_window.h"

#include "base/lists.h"
#include "base/text.h"

#include <fmt/format.h>
#include <vector>

namespace vembra::rag {

namespace {
TemporalWindow window(std::string label, int64_t start_ms, int64_t end_ms, bool long_horizon)
{
    return {start_ms, end_ms, std::move(label), long_horizon};
}

constexpr std::string_view COUPLE_OF_WEEKS[] = {
    "a couple of weeks ago", "couple of weeks ago", "a couple weeks ago", "couple weeks ago"};
constexpr std::string_view FEW_WEEKS[] = {"a few weeks ago", "few weeks ago"};

struct CountWord {
    std::string_view word;
    int64_t count;
};
constexpr CountWord COUNT_WORDS[] = {{"a", 1}, {"an", 1}, {"one", 1}, {"two", 2}, {"couple", 2}, {"three", 3},
    {"few", 3}, {"four", 4}, {"five", 5}, {"six", 6}, {"seven", 7}, {"eight", 8}, {"nine", 9}, {"ten", 10},
    {"twelve", 12}, {"fourteen", 14}, {"twenty", 20}, {"thirty", 30}};
constexpr int64_t LARGEST_COUNT = 365;

std::optional<int64_t> parse_count_word(std::string_view token)
{
    if (auto const count = text::number<int64_t>(token))
        return *count >= 1 && *count <= LARGEST_COUNT ? count : std::nullopt;
    for (CountWord const& known : COUNT_WORDS) {
        if (token == known.word)
            return known.count;
    }
    return std::nullopt;
}

enum class Unit { Hours, Days, Weeks, Months };
struct UnitRule {
    std::string_view names[4];
    Unit unit;
    std::string_view label;
    int64_t length_ms;
    int64_t blur_ms; // "two weeks ago" means about then
    int64_t long_horizon_ago; // from this count on; likewise after "past" or "last"
    int64_t long_horizon_past;
};
constexpr int64_t NEVER = LARGEST_COUNT + 1;
constexpr UnitRule UNITS[] = {
    {{"day", "days"}, Unit::Days, "days", DAY_MS, DAY_MS, 3, 7},
    {{"week", "weeks"}, Unit::Weeks, "weeks", 7 * DAY_MS, 4 * DAY_MS, 1, 1},
    {{"month", "months"}, Unit::Months, "months", 30 * DAY_MS, 10 * DAY_MS, 1, 1},
    {{"hour", "hours", "hr", "hrs"}, Unit::Hours, "hours", HOUR_MS, HOUR_MS, NEVER, NEVER},
};

UnitRule const* unit_named(std::string_view token)
{
    for (UnitRule const& rule : UNITS) {
        if (is_one_of(token, rule.names))
            return &rule;
    }
    return nullptr;
}

constexpr std::string_view WEEKDAYS[][3] = {{"monday", "mon"}, {"tuesday", "tue", "tues"}, {"wednesday", "wed"},
    {"thursday", "thu", "thurs"}, {"friday", "fri"}, {"saturday", "sat"}, {"sunday", "sun"}};

struct Parser {
    std::string text;
    int64_t now;
    int64_t today;
    CivilTime date;
    TimeZone const& zone;

    TemporalWindow parse() const
    {
        if (text::contains_any(text, COUPLE_OF_WEEKS))
            return window("couple of weeks ago", now - 21 * DAY_MS, now - 7 * DAY_MS, true);
        if (text::contains_any(text, FEW_WEEKS))
            return window("few weeks ago", now - 35 * DAY_MS, now - 10 * DAY_MS, true);
        std::vector<std::string_view> const tokens = text::alphanumeric_runs(text);
        for (size_t i = 0; i < tokens.size(); ++i) {
            for (auto rule : {&Parser::ago, &Parser::past, &Parser::last_weekday}) {
                if (TemporalWindow found = (this->*rule)(tokens, i); found.label)
                    return found;
            }
        }
        return named_span();
    }

    using Tokens = std::vector<std::string_view>;

    TemporalWindow ago(Tokens const& tokens, size_t i) const // 3 days ago
    {
        if (i + 2 >= tokens.size() || tokens[i + 2] != "ago")
            return {};
        auto const count = parse_count_word(tokens[i]);
        UnitRule const* unit = unit_named(tokens[i + 1]);
        if (!count || !unit)
            return {};
        int64_t const then = now - *count * unit->length_ms;
        return window(fmt::format("{} {} ago", *count, unit->label), then - unit->blur_ms,
            std::min(now, then + unit->blur_ms), *count >= unit->long_horizon_ago);
    }

    TemporalWindow past(Tokens const& tokens, size_t i) const // the last 2 weeks
    {
        if (i + 2 >= tokens.size() || (tokens[i] != "past" && tokens[i] != "last"))
            return {};
        auto const count = parse_count_word(tokens[i + 1]);
        UnitRule const* unit = unit_named(tokens[i + 2]);
        if (!count || !unit || unit->unit == Unit::Months)
            return {};
        return window(fmt::format("{} {} {}", tokens[i], *count, unit->label), now - *count * unit->length_ms, now,
            *count >= unit->long_horizon_past);
    }

    TemporalWindow last_weekday(Tokens const& tokens, size_t i) const // last friday: always before today
    {
        if (i + 1 >= tokens.size() || tokens[i] != "last")
            return {};
        for (int day = 0; day < 7; ++day) {
            if (!is_one_of(tokens[i + 1], WEEKDAYS[day]))
                continue;
            int const days_back = (date.weekday() - day + 6) % 7 + 1;
            int64_t const start = today - days_back * DAY_MS;
            return window(fmt::format("last {}", tokens[i + 1]), start, start + DAY_MS, true);
        }
        return {};
    }

    TemporalWindow named_span() const
    {
        auto const says = [&](std::string_view phrase) { return text::contains(text, phrase); };
        auto const first_of_month = [&](int month) { return zone.ms({date.year, month, 1}); };
        if (says("last week"))
            return window("last week", today - 14 * DAY_MS, today - DAY_MS, true);
        if (says("last month"))
            return window("last month", first_of_month(date.month - 1), first_of_month(date.month), true);
        if (says("this quarter"))
            return window("this quarter", first_of_month(date.month - (date.month - 1) % 3), now, true);
        if (says("this morning"))
            return window("this morning", today + 5 * HOUR_MS, std::min(now, today + 12 * HOUR_MS), false);
        if (says("before lunch"))
            return window("before lunch", today + 5 * HOUR_MS, std::min(now, today + 13 * HOUR_MS), false);
        if (says("this afternoon"))
            return window("this afternoon", today + 12 * HOUR_MS, std::min(now, today + 18 * HOUR_MS), false);
        if (says("earlier today"))
            return window("earlier today", today, now, false);
        return {};
    }
};
} // namespace

TemporalWindow parse_temporal_window(std::string_view question, int64_t now_ms, TimeZone const& zone)
{
    Parser const parser {
        text::ascii_lower(text::trim(question)), now_ms, zone.start_of_day(now_ms), zone.civil(now_ms), zone};
    return parser.parse();
}

} // namespace vembra::rag
