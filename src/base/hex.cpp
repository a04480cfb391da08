#include "base/hex.h"

#include "base/text.h"

namespace vembra {

std::string hex_encode(ByteView bytes)
{
    static constexpr char DIGITS[] = "0123456789abcdef";
    std::string result;
    result.reserve(bytes.size() * 2);
    for (uint8_t byte : bytes) {
        result += DIGITS[byte >> 4];
        result += DIGITS[byte & 15];
    }
    return result;
}

static int digit_value(char c)
{
    if (text::is_ascii_digit(c))
        return c - '0';
    char const lower = text::ascii_lower(c);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

std::optional<Bytes> hex_decode(std::string_view digits)
{
    digits = text::trim(digits);
    if (digits.size() % 2 != 0)
        return std::nullopt;
    Bytes result;
    result.reserve(digits.size() / 2);
    for (size_t i = 0; i < digits.size(); i += 2) {
        int const high = digit_value(digits[i]);
        int const low = digit_value(digits[i + 1]);
        if (high < 0 || low < 0)
            return std::nullopt;
        result.push_back(uint8_t(high << 4 | low));
    }
    return result;
}

} // namespace vembra
