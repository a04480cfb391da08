#pragma once

#include <string_view>

namespace vembra::rules {

// Whether a file is made to hold secrets: settings with passwords, exported logins, keys and their rings, codes that
// open an account. `beginning` is that of its text, as far as there is any.
bool is_secret_file(std::string_view path, std::string_view beginning = "");

} // namespace vembra::rules
