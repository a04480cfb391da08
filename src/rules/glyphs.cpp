#include "rules/glyphs.h"

namespace vembra::rules {

static constexpr struct {
    std::u32string_view characters;
    char sign;
} SIGNS[] = {
    {U"：→⇒➜", ':'},
    {U"＝", '='},
    {U"“”„«»「」『』", '"'},
    {U"‘’‚", '\''},
    {U"–—•·●▪", '-'},
    {U"，、،", ','},
    {U"。।", '.'},
    {U"；", ';'},
    {U"！", '!'},
    {U"？", '?'},
    {U"（", '('},
    {U"）", ')'},
    {U"【", '['},
    {U"】", ']'},
};

Glyph glyph_of(text::Character const& c)
{
    // Letters with accents, Greek, Cyrillic, Hebrew
    static constexpr text::CharacterRange LETTERS[] = {{0xc0, 0x5ff}};
    // Thai, Japanese, Chinese, Korean
    static constexpr text::CharacterRange DENSE[] = {
        {0x0e00, 0x0e7f}, {0x3040, 0xd7af}, {0xf900, 0xfaff}, {0x20000, 0x10ffff}};
    auto const size = uint8_t(c.length);
    if (c.value < 0x80)
        return {ASCII_SIGNS[c.value], size};
    if (text::is_in_any(c.value, LETTERS))
        return {LETTER, size};
    for (auto const& [characters, sign] : SIGNS) {
        if (characters.find(c.value) != characters.npos)
            return {sign, size};
    }
    if (text::is_white_space(c.value))
        return {' ', size};
    return {text::is_in_any(c.value, DENSE) ? LETTER_WITHOUT_BLANKS : LETTER, size};
}

} // namespace vembra::rules
