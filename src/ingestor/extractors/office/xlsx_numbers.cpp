#include "ingestor/extractors/office/xlsx_numbers.h"

#include "base/date_text.h"
#include "base/text.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace vembra::ingestor::extractors::xlsx {

namespace {

constexpr double LAST_DAY = 2'958'465; // 9999-12-31
constexpr int64_t SECONDS_A_DAY = 86'400;

struct BuiltInFormats {
    unsigned first;
    unsigned last;
    NumberFormat format;
};
constexpr BuiltInFormats BUILT_IN_FORMATS[] = {
    {9, 10, {.percent = true}},
    {14, 17, {.date = true}},
    {18, 21, {.time = true}},
    {22, 22, {.date = true, .time = true}},
    {27, 31, {.date = true}}, // these and those from 50 on are Chinese, Japanese and Korean dates
    {32, 33, {.time = true}},
    {34, 36, {.date = true}},
    {45, 47, {.time = true, .duration = true}},
    {50, 58, {.date = true}},
};

// What of a code stands for parts of a value: no quoted or escaped text, and of brackets only those of durations,
// because others name a colour, a currency or a language.
std::string letters_of(std::string_view code)
{
    std::string letters;
    for (size_t i = 0; i < code.size(); ++i) {
        char const c = code[i];
        if (c == '"') {
            i = std::min(code.find('"', i + 1), code.size());
        } else if (c == '\\' || c == '_' || c == '*') {
            ++i;
        } else if (c == '[') {
            std::string const inside = text::ascii_lower(code.substr(i + 1, code.find(']', i) - i - 1));
            if (inside.find_first_not_of("hms") == inside.npos)
                letters += '[' + inside;
            i += inside.size() + 1;
        } else {
            letters += text::ascii_lower(c);
        }
    }
    return letters;
}

std::string date_text(int64_t day, bool counts_from_1904)
{
    int64_t const first = counts_from_1904 ? days_from_civil(1904, 1, 1) : days_from_civil(1899, 12, 30);
    return vembra::date_text(civil_from_utc_ms((first + day) * DAY_MS));
}

std::string time_text(int64_t seconds)
{
    std::string text = fmt::format("{:02}:{:02}", seconds / 3600, seconds / 60 % 60);
    return seconds % 60 == 0 ? text : text + fmt::format(":{:02}", seconds % 60);
}

constexpr size_t MOST_DIGITS = 15; // that spreadsheets show

// Files hold 0.045 as "4.4999999999999998E-2".
std::string plain_number(std::string_view value, double number)
{
    bool const is_plain = value.size() <= MOST_DIGITS && value.find_first_of("eE") == value.npos;
    bool const is_long_integer = value.find_first_not_of("-0123456789") == value.npos;
    return is_plain || is_long_integer ? std::string(value) : fmt::format("{:.{}g}", number, MOST_DIGITS);
}

} // namespace

NumberFormat built_in_format(unsigned id)
{
    for (BuiltInFormats const& row : BUILT_IN_FORMATS) {
        if (id >= row.first && id <= row.last)
            return row.format;
    }
    return {};
}

NumberFormat read_format_code(std::string_view code)
{
    std::string const letters = letters_of(code);
    // An amount of money or a percentage, whatever letters stand around it.
    if (text::contains(letters, '%'))
        return {.percent = true};
    if (text::contains_any(letters, {"$", "€", "£"}))
        return {};
    NumberFormat format;
    std::string_view const form = std::string_view(letters).substr(0, letters.find(';'));
    if (form.size() <= MOST_DIGITS && form.find_first_not_of('0') == form.npos)
        format.digits = form.size();
    format.date = letters.find_first_of("dy") != letters.npos;
    format.duration = text::contains(letters, '[');
    format.time = letters.find_first_of("hs") != letters.npos || format.duration;
    format.date |= !format.time && text::contains(letters, "mm"); // the month alone
    return format;
}

std::string number_text(std::string_view value, NumberFormat format, bool counts_from_1904)
{
    auto const number = text::number<double>(value);
    if (!number || !std::isfinite(*number))
        return std::string(value);
    if (format.percent)
        return fmt::format("{:.{}g}%", *number * 100, MOST_DIGITS);
    if (value.size() < format.digits && value.find_first_not_of("0123456789") == value.npos)
        return std::string(format.digits - value.size(), '0') + std::string(value);
    if ((!format.date && !format.time) || *number < 0 || *number > LAST_DAY)
        return plain_number(value, *number);
    int64_t const seconds = format.time ? std::llround(*number * SECONDS_A_DAY) : int64_t(*number) * SECONDS_A_DAY;
    std::string const date = format.date ? date_text(seconds / SECONDS_A_DAY, counts_from_1904) : "";
    if (!format.time)
        return date;
    return date + (format.date ? " " : "") + time_text(format.duration ? seconds : seconds % SECONDS_A_DAY);
}

} // namespace vembra::ingestor::extractors::xlsx
