#pragma once

#include <optional>
#include <string_view>

namespace vembra::rules {

// "Rust", "C++" or "Markdown" by the file name at the end of a path, an address or an editor's title; nothing when the
// name doesn't tell.
std::optional<std::string_view> language_for_path(std::string_view path_or_title);

} // namespace vembra::rules
