#pragma once

#include <cstddef>
#include <string_view>

namespace vembra::rules {

// Where the word that begins at `begin` ends for a shell: at a blank or an operator outside quotation marks. One
// without its closing mark ends with its line.
size_t end_of_shell_word(std::string_view, size_t begin);

} // namespace vembra::rules
