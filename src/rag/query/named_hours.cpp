#include "rag/query/named_hours.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/own_work.h"

#include <algorithm>

namespace vembra::rag {

static constexpr int HALF_A_DAY = 12 * 60;
static constexpr std::string_view ASKS_FOR_TIME[] = {"how long", "how much time", "how many hours", "how many minutes",
    "wie lange", "wie viele stunden", "wie viel zeit"};

static constexpr std::string_view HOURS[][4] = {{"one", "eins"}, {"two", "zwei"}, {"three", "drei"}, {"four", "vier"},
    {"five", "fünf"}, {"six", "sechs"}, {"seven", "sieben"}, {"eight", "acht"}, {"nine", "neun"}, {"ten", "zehn"},
    {"eleven", "elf"}, {"twelve", "zwölf", "noon", "mittag"}};

static int hour_of(std::string_view written)
{
    auto const* const word = std::ranges::find_if(HOURS, [&](auto const& names) { return is_one_of(written, names); });
    return word == std::end(HOURS) ? text::number<int>(written).value_or(0) : int(word - HOURS) + 1;
}

// "Between 9 and 10:30", "from nine to noon", "at 11"
static Pattern clock_times()
{
    std::string hour = R"(\d\d?)";
    for (auto const& names : HOURS) {
        for (std::string_view const name : names)
            hour += name.empty() ? "" : "|" + std::string(name);
    }
    std::string const time = "(" + hour + R"()(?:[:.](\d\d))? ?(am|pm|uhr|o'clock)?)";
    return Pattern(R"(\b(?:(?:between|from|zwischen|von) )" + time + " ?(?:and|to|until|till|und|bis|-|–) ?" + time
        + "|(?:at|around|um|gegen) " + time + R"()\b)");
}

std::optional<NamedHours> named_hours(std::string_view lowered)
{
    static Pattern const TIMES = clock_times();
    auto const match = TIMES.find(lowered);
    if (!match)
        return std::nullopt;
    auto const minute = [&](size_t hour) {
        return hour_of((*match)[hour]) * 60 + text::number<int>((*match)[hour + 1]).value_or(0);
    };
    constexpr size_t TIME = 3; // groups
    bool const is_moment = !(*match)[2 * TIME + 1].empty();
    size_t const from = is_moment ? 2 * TIME + 1 : 1, to = is_moment ? from : from + TIME;
    std::string_view const first = (*match)[from + 2], last = (*match)[to + 2];
    NamedHours hours {minute(from), minute(to) + is_moment, TIMES.replace_all(lowered, "")};
    bool const says_hours = !first.empty() || !last.empty() || !(*match)[from + 1].empty() || !(*match)[to + 1].empty();
    if (std::max(hours.from_minute, hours.to_minute) > 2 * HALF_A_DAY
        || !(says_hours || text::contains_any(lowered, ASKS_FOR_TIME) || lists_own_time(hours.rest)
            || names_only_time(hours.rest)))
        return std::nullopt;

    bool const is_small = std::max(hours.from_minute, hours.to_minute) < 7 * 60;
    bool const is_afternoon = last == "pm" || (!says_hours && is_small); // few work between 2 and 3 at night
    if (is_afternoon && hours.to_minute < HALF_A_DAY)
        hours.to_minute += HALF_A_DAY;
    bool const is_first_too = is_afternoon && first.empty() && hours.from_minute + HALF_A_DAY < hours.to_minute;
    if ((first == "pm" || is_first_too) && hours.from_minute < HALF_A_DAY)
        hours.from_minute += HALF_A_DAY;
    while (hours.to_minute <= hours.from_minute) // "from 11 to 1"
        hours.to_minute += HALF_A_DAY;
    return hours;
}

} // namespace vembra::rag
