#include "rag/query/due_days.h"

#include "base/text.h"
#include "rag/query/day_names.h"
#include "rag/query/phrases.h"

#include <memory>
#include <string>
#include <unicode/smpdtfmt.h>

namespace vembra::rag {

namespace {

// How one language names the days to come.
struct Language : DayNames {
    explicit Language(icu::Locale const& locale)
        : DayNames(locale)
    {
        UErrorCode status = U_ZERO_ERROR;
        date.reset(icu::DateFormat::createInstanceForSkeleton("dMMMM", locale, status));
        if (date)
            date->setLenient(false);
    }

    std::unique_ptr<icu::DateFormat> date; // "12 March"
};

bool names(std::string_view said, std::string_view phrase)
{
    return !phrase.empty() && contains_phrase_bounded(said, phrase);
}

// How many days after today a date lies that is written with its month; the next one of that name.
std::optional<int64_t> days_until_date(Language const& language, std::string_view said, CivilTime const& today)
{
    constexpr int64_t MOST_DAYS = 300; // what has just been isn't due in a year
    if (!language.date)
        return std::nullopt;
    icu::UnicodeString const text = icu::UnicodeString::fromUTF8({said.data(), int32_t(said.size())});
    for (int32_t at = 0; at < text.length(); ++at) {
        if (at > 0 && u_isalnum(text[at - 1]))
            continue;
        icu::ParsePosition position(at);
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::Calendar> const found(language.date->getCalendar()->clone());
        found->clear();
        language.date->parse(text, *found, position);
        if (position.getIndex() == at)
            continue;
        int const month = found->get(UCAL_MONTH, status) + 1;
        int const day = found->get(UCAL_DATE, status);
        for (int const year : {today.year, today.year + 1}) {
            int64_t const days =
                days_from_civil(year, month, day) - days_from_civil(today.year, today.month, today.day);
            if (U_SUCCESS(status) && days >= 0 && days <= MOST_DAYS)
                return days;
        }
    }
    return std::nullopt;
}

} // namespace

std::optional<int64_t> due_time(std::string_view said, int64_t now_ms, TimeZone const& zone)
{
    constexpr int64_t REST_OF_DAY = 8 * HOUR_MS;
    std::string const plain = text::lower(said);
    CivilTime const today = zone.civil(now_ms);
    for (icu::Locale const& locale : {icu::Locale::getUK(), icu::Locale::getUS(), icu::Locale::getDefault()}) {
        Language const language(locale);
        if (names(plain, language.today) || names(plain, "eod"))
            return now_ms + REST_OF_DAY;
        if (names(plain, language.tomorrow))
            return now_ms + DAY_MS;
        if (names(plain, language.next_week))
            return now_ms + 7 * DAY_MS;
        if (auto const days = days_until_date(language, plain, today))
            return now_ms + std::max(*days * DAY_MS, REST_OF_DAY);
        for (int day = 1; day <= 7; ++day) {
            if (names(plain, language.weekdays[size_t(today.weekday() + day) % 7]))
                return now_ms + day * DAY_MS;
        }
    }
    return std::nullopt;
}

} // namespace vembra::rag
