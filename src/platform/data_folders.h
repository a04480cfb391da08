#pragma once

#include <filesystem>
#include <optional>

// Where this user's data lies. The desktop program and the server that an assistant starts with little more than HOME
// and PATH must come to the same answers. Nothing here creates a folder.
namespace vembra::platform {

std::optional<std::filesystem::path> local_data_folder(); // holds one folder for each program

// For the secrets that open everything else.
std::optional<std::filesystem::path> secrets_folder();

} // namespace vembra::platform
