#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::ingestor {

// What changed from one version of a text to the next.
struct LineDiff {
    std::optional<std::string> signature; // the first changed line that declares something: "fn parse_config"
    size_t lines_added = 0; // lines that the other version has nowhere: a moved line is neither added nor removed
    size_t lines_removed = 0;
    std::optional<std::string> patch; // one hunk with at most 40 lines of each side; nothing when the texts are equal
};
LineDiff compare_lines(std::string_view old_text, std::string_view new_text);

} // namespace vembra::ingestor
