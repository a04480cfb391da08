#pragma once

#include <bit>
#include <string>
#include <string_view>

namespace vembra::formats::pdf {

// The text of a string that is meant for people, like a title: UTF-16 when it begins with a byte order mark.
std::string decode_text_string(std::string_view bytes);

// Without the byte order mark.
std::string decode_utf16(std::string_view bytes, std::endian);

} // namespace vembra::formats::pdf
