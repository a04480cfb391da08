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

std::optional<NamedHours> named_hours(std::string_view lowered)
{
    static Pattern const SPAN(R"(\b(?:between|from|zwischen|von) (\d\d?)(?:[:.](\d\d))? ?(am|pm|uhr|o'clock)? ?)"
                              R"((?:and|to|until|till|und|bis|-|–) ?(\d\d?)(?:[:.](\d\d))? ?(am|pm|uhr|o'clock)?\b)");
    auto const match = SPAN.find(lowered);
    if (!match)
        return std::nullopt;
    auto const minute = [&](size_t hour) {
        return text::number<int>((*match)[hour]).value_or(0) * 60 + text::number<int>((*match)[hour + 1]).value_or(0);
    };
    std::string_view const first = (*match)[3], last = (*match)[6];
    NamedHours hours {minute(1), minute(4), SPAN.replace_all(lowered, "")};
    bool const says_hours = !first.empty() || !last.empty() || !(*match)[2].empty() || !(*match)[5].empty();
    if (std::max(hours.from_minute, hours.to_minute) > 2 * HALF_A_DAY
        || !(says_hours || text::contains_any(lowered, ASKS_FOR_TIME) || lists_own_time(hours.rest)
            || !storage::has_subject(hours.rest)))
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
