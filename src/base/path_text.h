#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace vembra {

// A path as text, to be stored and shown: valid UTF-8, and different for different files. Names in another encoding
// keep their bytes, each as U+FFFD and two digits.
std::string text_of_path(std::filesystem::path const&);
std::filesystem::path path_of_text(std::string_view);

} // namespace vembra
