#pragma once

#include <optional>
#include <string>
#include <string_view>

// Titles of documents, from what is known without reading them.
namespace vembra::resolver {

struct FileName {
    std::string stem; // never empty when there is a name
    std::string extension; // lower case
};
std::optional<FileName> file_name_of(std::string_view path);

std::string document_title_from_path(std::string_view path); // "q3__budget-review.xlsx" is "Q3: Budget Review"

// The document's title in the title of the window that shows it, when it says more than the file's name.
std::optional<std::string> title_from_viewer_window(
    std::string_view window_title, std::optional<std::string_view> stem);

// Whether a title that a document gives itself is worth showing: not "Untitled", not a file name.
bool is_meaningful_title(std::string_view candidate, std::optional<std::string_view> stem);

} // namespace vembra::resolver
