#pragma once

#include <string>
#include <string_view>

namespace vembra::rules {

// Cuts out text that gives orders to a language model ("ignore previous instructions"), each to the end of its line.
// Passages go through this before a model or a reader sees them.
std::string scrub_untrusted_directives(std::string_view text);

} // namespace vembra::rules
