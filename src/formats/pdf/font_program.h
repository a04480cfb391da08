#pragma once

#include "base/hex.h"

#include <array>
#include <string>
#include <vector>

// What an embedded font program itself tells about its glyphs, for documents that don't say what their codes mean.
namespace vembra::formats::pdf {

// The texts of the codes 0 to 255 by the program's own encoding; all empty when it can't be read.
std::array<std::string, 256> texts_of_codes(ByteView font_program);

// The characters of the glyphs 0 to 0xFFFF, 0 where there is none.
std::vector<char32_t> characters_of_glyphs(ByteView font_program);

} // namespace vembra::formats::pdf
