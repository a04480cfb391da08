#pragma once

#include <string>
#include <string_view>

namespace vembra::json {

// Compact JSON as people read it: each value on a line of its own, two blanks deeper in each list and object.
std::string indented(std::string_view compact);

} // namespace vembra::json
