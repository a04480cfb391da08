#include "rules/passphrase.h"

#include "base/text.h"

#include <set>

namespace vembra::rules {

Result<void> check_passphrase(std::string_view passphrase)
{
    size_t length = 0;
    std::set<char32_t> distinct;
    bool has_lower = false;
    bool has_upper = false;
    bool has_digit = false;
    bool has_symbol = false;
    for (auto const& [character, at, size] : text::characters(text::trim(passphrase))) {
        ++length;
        distinct.insert(character);
        has_lower |= character >= 'a' && character <= 'z';
        has_upper |= character >= 'A' && character <= 'Z';
        has_digit |= character >= '0' && character <= '9';
        bool const is_plain = character < 0x80 && text::is_letter_or_number(character);
        has_symbol |= !is_plain && !text::is_white_space(character); // "ß" is as hard to guess as "#"
    }
    if (length < 12)
        return fail(ErrorCode::Invalid, "Passphrase must be at least 12 characters long.");
    if (distinct.size() < 6)
        return fail(ErrorCode::Invalid,
            "Passphrase has insufficient character diversity (must contain at least 6 distinct characters)");
    bool const is_long = length >= 16 && distinct.size() >= 8;
    if (has_lower + has_upper + has_digit + has_symbol < 3 && !is_long)
        return fail(ErrorCode::Invalid,
            "Passphrase must include at least 3 character classes (upper, lower, digit, symbol) or be a 16+ character "
            "multi-word passphrase");
    return {};
}

} // namespace vembra::rules
