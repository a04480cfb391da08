#pragma once

#include <filesystem>
#include <string_view>

// Privacy rules that go by files. They are kept among the words of titles.
namespace vembra::rules {

// "/home/me/diary", "C:\Diary": a file, or a folder with all that lies in it.
bool is_place(std::string_view pattern);
// Whether the title names it or something in it, the home folder also written as "~".
bool names_place(std::string_view title, std::string_view place);
bool lies_in(std::filesystem::path const&, std::string_view place);
bool begins_with_name(std::string_view title, std::string_view place); // its last part: "diary - Files"

// "*.pdf": what is called so.
bool is_ending(std::string_view pattern);
bool names_ending(std::string_view text, std::string_view pattern);

} // namespace vembra::rules
