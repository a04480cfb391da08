#include "base/hex.h"

#include "base/text.h"

#include <array>

namespace vembra {

// Every stored text passes through here, so both ways are one look in a table for each digit.
static constexpr char DIGITS[] = "0123456789abcdef";
static constexpr uint8_t NO_DIGIT = 0xff;
static constexpr std::array<uint8_t, 256> VALUES = [] {
    std::array<uint8_t, 256> values {};
    values.fill(NO_DIGIT);
    for (uint8_t value = 0; value < 16; ++value) {
        values[uint8_t(DIGITS[value])] = value;
        values[uint8_t(text::ascii_upper(DIGITS[value]))] = value;
    }
    return values;
}();

std::string hex_encode(ByteView bytes)
{
    std::string digits(bytes.size() * 2, '0');
    char* next = digits.data();
    for (uint8_t byte : bytes) {
        *next++ = DIGITS[byte >> 4];
        *next++ = DIGITS[byte & 15];
    }
    return digits;
}

std::optional<Bytes> hex_decode(std::string_view digits)
{
    digits = text::trim(digits);
    if (digits.size() % 2 != 0)
        return std::nullopt;
    Bytes bytes(digits.size() / 2);
    uint8_t wrong = 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
        uint8_t const high = VALUES[uint8_t(digits[2 * i])];
        uint8_t const low = VALUES[uint8_t(digits[2 * i + 1])];
        wrong |= high | low;
        bytes[i] = uint8_t(high << 4 | low);
    }
    if (wrong & 0xf0)
        return std::nullopt;
    return bytes;
}

} // namespace vembra
