#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Whoever made a repository also wrote its configuration, and that may name programs to run: filters, hooks and
// monitors. A question asked here starts none of them, changes nothing in the repository and reaches no other machine.
namespace vembra::resolver::git {

// What git printed; nothing when it failed or took too long.
std::optional<std::string> ask_git(std::filesystem::path const& root, std::vector<std::string> const& question,
    std::chrono::milliseconds patience = std::chrono::seconds(2));

// The same for questions that read the files of the work tree, which git would send through the repository's filters.
std::optional<std::string> ask_git_about_files(
    std::filesystem::path const& root, std::vector<std::string> const& question, std::chrono::milliseconds patience);

} // namespace vembra::resolver::git
