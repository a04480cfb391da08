#pragma once

#include <string_view>

namespace vembra::formats::pdf {

// How wide a glyph is, as a share of the font size, in a font that the document neither embeds nor measures.
float standard_width(std::string_view font_name, std::string_view text);

} // namespace vembra::formats::pdf
