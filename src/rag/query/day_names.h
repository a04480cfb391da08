#pragma once

#include <array>
#include <string>
#include <string_view>
#include <unicode/locid.h>

namespace vembra::rag {

// How one language names days and months, in lower case. What it has no word for is empty.
struct DayNames {
    explicit DayNames(icu::Locale const&);
    static DayNames const& of_this_machine();

    bool has(std::string_view word) const; // whether the word belongs to one of the names

    std::string day_before_yesterday, yesterday, today, tomorrow, this_week, next_week;
    std::array<std::string, 7> weekdays; // Monday first
    std::array<std::string, 12> months; // as in "12 March"
};

} // namespace vembra::rag
