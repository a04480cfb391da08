#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Passages as people laid them out: recipes, commands, tables and code keep their lines, prose gets one for each
// paragraph.
namespace vembra::llm {

std::string passage_quote(std::string_view snippet, size_t most_characters); // cut like an excerpt
std::vector<std::string> sentences_with_layout(std::string_view snippet); // a line that is kept counts as one

} // namespace vembra::llm
