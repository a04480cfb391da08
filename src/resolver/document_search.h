#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Finds files by names that windows show. A name comes from outside, so it leads nowhere but below the given folder.
namespace vembra::resolver::document_path {

// Something that exists below a folder: "src/main.py", but neither "../key" nor "/key".
std::optional<std::filesystem::path> entry_below(std::filesystem::path const& folder, std::string_view name);
std::optional<std::filesystem::path> file_below(std::filesystem::path const& folder, std::string_view name);

// Adds the files of that name in a folder and in those below it, down to a depth. A name without an ending also finds
// documents of that name.
void find_file_in_tree(std::filesystem::path const& folder, std::string_view name,
    std::optional<std::string_view> alternative, size_t most_depth, std::vector<std::filesystem::path>& found);

// Whether the first goes before the second: its folder stands in the title, or it was written later.
bool order_found_files(
    std::filesystem::path const& first, std::filesystem::path const& second, std::string_view lower_case_title);

} // namespace vembra::resolver::document_path
