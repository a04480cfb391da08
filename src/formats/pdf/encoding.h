#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vembra::formats::pdf {

enum class BaseEncoding { Standard, WinAnsi, MacRoman, Unknown };

// What a byte means in a font without a table of its own; 0 for nothing.
char32_t character_of(BaseEncoding, uint8_t code);

// The text of a glyph by its name, "eacute" or "uni00E9" or "f_f_i"; empty for one that means nothing, like "g27".
std::string text_of_glyph(std::string_view name);

// The letter with an accent that was drawn over it as a glyph of its own; 0 when the two don't belong together.
char32_t with_accent(char32_t letter, char32_t accent);
char32_t without_accent(char32_t letter);

} // namespace vembra::formats::pdf
