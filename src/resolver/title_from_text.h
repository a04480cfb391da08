#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vembra::resolver {

// The title that a document states in the text of its first page: a letter's subject, a paper's own citation, or the
// lines that look like a title.
std::optional<std::string> title_from_text(std::string_view text);

} // namespace vembra::resolver
