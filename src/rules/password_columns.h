#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vembra::rules {

// Whether a column of this name holds passwords, in the languages of most desktops. The name is folded.
bool is_column_of_passwords(std::string_view name);

// People keep their passwords in tables, whose first row says which column has them. Replaces them by a mark each, and
// returns their number.
uint32_t cut_password_columns(std::string& text);

} // namespace vembra::rules
