#include "ingestor/extractors/office/list_numbers.h"

#include "base/text.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace vembra::ingestor::extractors {

static std::string letters(uint32_t count) // a, b, … z, aa, bb
{
    constexpr uint32_t ALPHABET = 26, LONGEST = 8;
    return std::string(std::min((count - 1) / ALPHABET + 1, LONGEST), char('a' + (count - 1) % ALPHABET));
}

static std::string roman(uint32_t count)
{
    constexpr std::pair<uint32_t, std::string_view> DIGITS[] = {{1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"},
        {100, "c"}, {90, "xc"}, {50, "l"}, {40, "xl"}, {10, "x"}, {9, "ix"}, {5, "v"}, {4, "iv"}, {1, "i"}};
    std::string result;
    for (auto const& [value, digits] : DIGITS) {
        for (; count >= value; count -= value)
            result += digits;
    }
    return result;
}

std::string list_number(uint32_t count, char first)
{
    constexpr uint32_t LAST_ROMAN = 4'999;
    bool const is_upper = text::is_ascii_upper(first);
    if (count > 0 && text::ascii_lower(first) == 'a')
        return is_upper ? text::ascii_upper(letters(count)) : letters(count);
    if (count > 0 && count <= LAST_ROMAN && text::ascii_lower(first) == 'i')
        return is_upper ? text::ascii_upper(roman(count)) : roman(count);
    return std::to_string(count);
}

} // namespace vembra::ingestor::extractors
