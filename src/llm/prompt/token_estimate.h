#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace vembra::llm {

// How many tokens a text takes at most, more or less. Cheap, and the same for every model.
size_t estimate_tokens(std::string_view text);

// At the last white space before the limit where that loses less than half; "..." tells of the cut.
std::string truncate_snippet(std::string_view text, size_t most_characters);

} // namespace vembra::llm
