#include "formats/pdf/standard_widths.h"

#include "base/text.h"
#include "formats/pdf/encoding.h"

#include <cstdint>

namespace vembra::formats::pdf {

// Thousandths of the font size for the characters from the blank to "~".
static constexpr uint16_t SANS[] = {278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278,
    278, // blank
    556, 556, 556, 556, 556, 556, 556, 556, 556, 556, 278, 278, 584, 584, 584, 556, // 0
    1015, 667, 667, 722, 722, 667, 611, 778, 722, 278, 500, 667, 556, 833, 722, 778, // @
    667, 778, 722, 667, 611, 722, 667, 944, 667, 667, 611, 278, 278, 278, 469, 556, // P
    333, 556, 556, 500, 556, 556, 278, 556, 556, 222, 222, 500, 222, 833, 556, 556, // `
    556, 556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334, 260, 334, 584}; // p
static constexpr uint16_t SERIF[] = {250, 333, 408, 500, 500, 833, 778, 180, 333, 333, 500, 564, 250, 333, 250, 278,
    500, 500, 500, 500, 500, 500, 500, 500, 500, 500, 278, 278, 564, 564, 564, 444, // 0
    921, 722, 667, 667, 722, 611, 556, 722, 722, 333, 389, 722, 611, 889, 722, 722, // @
    556, 722, 667, 556, 611, 722, 722, 944, 722, 722, 611, 333, 278, 333, 469, 500, // P
    333, 444, 500, 444, 500, 444, 333, 500, 500, 278, 278, 500, 278, 778, 500, 500, // `
    500, 500, 333, 389, 278, 500, 500, 722, 500, 500, 444, 480, 200, 480, 541}; // p

float standard_width(std::string_view font_name, std::string_view text)
{
    if (text::contains(font_name, "Courier") || text::contains(font_name, "Mono"))
        return 0.6f;
    bool const serif = text::contains(font_name, "Times") || text::contains(font_name, "Serif");
    bool const bold = text::contains(font_name, "Bold");
    // An accented letter is as wide as the letter, and an accent of its own as wide as any other.
    text::Character const character = text.empty() ? text::Character {} : text::character_at(text, 0);
    if (std::u32string_view(U"´ˆ˜¯˘˙¨˚¸˝˛ˇ").find(character.value) != std::u32string_view::npos)
        return 0.333f;
    char32_t const letter = without_accent(character.value);
    if (character.length != text.size() || letter < ' ' || letter > '~')
        return 0.55f;
    float const width = float((serif ? SERIF : SANS)[letter - ' ']) / 1000;
    return bold && letter != ' ' ? width * 1.05f : width;
}

} // namespace vembra::formats::pdf
