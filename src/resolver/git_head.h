#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace vembra::resolver {

// The branch that is checked out in the repository around a path; nothing where there is no repository or no branch.
std::optional<std::string> read_git_head_branch(std::filesystem::path const& path);

} // namespace vembra::resolver
