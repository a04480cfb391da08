#pragma once

#include "base/text.h"

#include <array>
#include <cstdint>
#include <string_view>

namespace vembra::rules {

// What a character is to somebody who reads notes and settings: blanks, quotation marks, colons, arrows and dashes of
// all scripts are one each, the ASCII sign for them. Letters and digits are LETTER.
struct Glyph {
    char sign;
    uint8_t size;
};
constexpr char LETTER = 'a';
constexpr char LETTER_WITHOUT_BLANKS = 'c'; // of a script that puts none between words: Chinese, Japanese, Thai, Korean
Glyph glyph_of(text::Character const&);

constexpr auto ASCII_SIGNS = [] {
    std::array<char, 128> signs {};
    for (size_t i = 0; i < signs.size(); ++i)
        signs[i] = text::is_ascii_letter_or_digit(char(i)) ? LETTER : i == '\t' ? ' ' : char(i);
    return signs;
}();

inline Glyph glyph_at(std::string_view text, size_t at) // at its end '\n'
{
    if (at >= text.size())
        return {'\n', 0};
    auto const first = uint8_t(text[at]);
    return first < 0x80 ? Glyph {ASCII_SIGNS[first], 1} : glyph_of(text::character_at(text, at));
}
inline Glyph glyph_before(std::string_view text, size_t end) // at its beginning '\n'
{
    if (end == 0)
        return {'\n', 0};
    auto const last = uint8_t(text[end - 1]);
    return last < 0x80 ? Glyph {ASCII_SIGNS[last], 1} : glyph_of(text::character_before(text, end));
}

inline bool is_letter(Glyph glyph)
{
    return glyph.sign == LETTER;
}
inline bool is_in_name(Glyph glyph)
{
    return glyph.sign == LETTER || glyph.sign == '_';
}

// The line around a place, at most so many bytes of it: a text may have one line with millions.
inline size_t line_begin(std::string_view text, size_t at, size_t reach)
{
    size_t const farthest = at - std::min(at, reach);
    while (at > farthest && text[at - 1] != '\n')
        --at;
    return text::char_boundary(text, at);
}
inline size_t line_end(std::string_view text, size_t at, size_t reach)
{
    size_t const farthest = at + std::min(text.size() - at, reach);
    while (at < farthest && text[at] != '\n' && text[at] != '\r')
        ++at;
    return text::char_boundary(text, at);
}

} // namespace vembra::rules
