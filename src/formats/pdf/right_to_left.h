#pragma once

#include <string>
#include <string_view>

namespace vembra::formats::pdf {

bool has_right_to_left(std::string_view);

// A line as it is read, from the letters as they stand on the page from left to right; Arabic letters lose the shapes
// that they have beside each other.
std::string in_reading_order(std::string_view line);

std::string reversed_characters(std::string_view);

} // namespace vembra::formats::pdf
