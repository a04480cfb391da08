#include "rag/query/day_names.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <unicode/dtfmtsym.h>
#include <unicode/reldatefmt.h>

namespace vembra::rag {

static std::string lower_utf8(icu::UnicodeString const& text)
{
    std::string utf8;
    text.toUTF8String(utf8);
    return text::replace_all(text::lower(utf8), "’", "'"); // as people type "aujourd'hui"
}

DayNames::DayNames(icu::Locale const& locale)
{
    UErrorCode status = U_ZERO_ERROR;
    icu::RelativeDateTimeFormatter const relative(locale, status);
    auto const name = [&](UDateDirection direction, UDateAbsoluteUnit unit) {
        icu::UnicodeString text;
        return lower_utf8(relative.format(direction, unit, text, status));
    };
    day_before_yesterday = name(UDAT_DIRECTION_LAST_2, UDAT_ABSOLUTE_DAY);
    yesterday = name(UDAT_DIRECTION_LAST, UDAT_ABSOLUTE_DAY);
    today = name(UDAT_DIRECTION_THIS, UDAT_ABSOLUTE_DAY);
    tomorrow = name(UDAT_DIRECTION_NEXT, UDAT_ABSOLUTE_DAY);
    this_week = name(UDAT_DIRECTION_THIS, UDAT_ABSOLUTE_WEEK);
    next_week = name(UDAT_DIRECTION_NEXT, UDAT_ABSOLUTE_WEEK);

    icu::DateFormatSymbols const symbols(locale, status);
    int32_t count = 0;
    icu::UnicodeString const* const days = symbols.getWeekdays(count);
    for (size_t day = 0; U_SUCCESS(status) && day < weekdays.size(); ++day)
        weekdays[day] = lower_utf8(days[UCAL_SUNDAY + (day + 1) % 7]);
    icu::UnicodeString const* const names = symbols.getMonths(count);
    for (size_t month = 0; U_SUCCESS(status) && month < months.size() && month < size_t(count); ++month)
        months[month] = lower_utf8(names[month]);
}

DayNames const& DayNames::of_this_machine()
{
    static std::mutex mutex;
    static std::map<std::string, DayNames> known;
    icu::Locale const& locale = icu::Locale::getDefault();
    std::scoped_lock const lock(mutex);
    return known.try_emplace(locale.getName(), locale).first->second;
}

bool DayNames::has(std::string_view word) const
{
    std::string const wanted = text::folded(word);
    auto const is_in = [&](std::string const& name) {
        std::string const folded = text::folded(name);
        return is_one_of(wanted, text::alphanumeric_runs(folded)); // "hui" in "aujourd'hui"
    };
    return std::ranges::any_of(weekdays, is_in) || std::ranges::any_of(months, is_in)
        || std::ranges::any_of(std::array {day_before_yesterday, yesterday, today, tomorrow}, is_in);
}

} // namespace vembra::rag
