#pragma once

#include "rules/cuts.h"

#include <string_view>
#include <vector>

namespace vembra::rules {

// Whether a column of this name holds passwords, in the languages of most desktops.
bool is_column_of_passwords(std::string_view name);

// People keep their passwords in tables, whose first row says which column has them. Reads the table whose heading has
// a cell around `at`, if there is one, and returns where it ends, or `at`.
size_t cut_password_columns(std::string_view text, size_t at, std::vector<Cut>&);

} // namespace vembra::rules
