#pragma once

#include <string>
#include <string_view>

namespace vembra::vector {

// Tells whether a text has been embedded before: 64 hexadecimal digits, stored beside its vector.
std::string embedded_text_digest(std::string_view text);

} // namespace vembra::vector
