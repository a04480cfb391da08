#include "rules/glyphs.h"

namespace vembra::rules {

Glyph glyph_of(text::Character const& c)
{
    auto const size = uint8_t(c.length);
    if (c.value < 0x80)
        return {ASCII_SIGNS[c.value], size};
    switch (c.value) {
    case U'：':
    case U'→':
    case U'⇒':
    case U'➜':
        return {':', size};
    case U'＝':
        return {'=', size};
    case U'“':
    case U'”':
    case U'„':
    case U'«':
    case U'»':
    case U'「':
    case U'」':
    case U'『':
    case U'』':
        return {'"', size};
    case U'‘':
    case U'’':
    case U'‚':
        return {'\'', size};
    case U'–':
    case U'—':
    case U'•':
    case U'·':
    case U'●':
    case U'▪':
        return {'-', size};
    case U'，':
    case U'、':
    case U'،':
        return {',', size};
    case U'。':
    case U'।':
        return {'.', size};
    case U'；':
        return {';', size};
    case U'！':
        return {'!', size};
    case U'？':
        return {'?', size};
    case U'（':
        return {'(', size};
    case U'）':
        return {')', size};
    case U'【':
        return {'[', size};
    case U'】':
        return {']', size};
    default:
        break;
    }
    if (text::is_white_space(c.value))
        return {' ', size};
    bool const is_dense = (c.value >= 0x0e00 && c.value < 0x0e80) || (c.value >= 0x3040 && c.value < 0xd7b0)
        || (c.value >= 0xf900 && c.value < 0xfb00) || c.value >= 0x20000;
    return {is_dense ? LETTER_WITHOUT_BLANKS : LETTER, size};
}

} // namespace vembra::rules
