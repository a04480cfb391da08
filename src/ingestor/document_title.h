#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::ingestor {

// The best title of a document that can be had: from the window that shows it, from what the document calls itself,
// else from its file name.
std::string document_title(
    std::string_view path, std::vector<std::string> const& own_titles, std::optional<std::string> const& window_title);

// A stored path as people read it: with the letters of names that aren't UTF-8.
std::string readable_path(std::string_view stored);

} // namespace vembra::ingestor
