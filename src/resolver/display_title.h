#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

// Titles of windows as reports show them.
namespace vembra::resolver::window_parser {

// Without the program's name, marks of unsaved changes and of remote machines. Empty only for a blank title.
std::string strip_title_markers(std::string_view title);

// What the titles say beyond the names of programs, each part cleaned; titles that say nothing are left out.
std::vector<std::string> meaningful_titles(std::span<std::string const> titles);

} // namespace vembra::resolver::window_parser
