#pragma once

#include <filesystem>
#include <vector>

namespace vembra::ingestor {

// The file, or all files below the folder that a person may have put there: nothing hidden, and nothing that programs
// keep for themselves.
std::vector<std::filesystem::path> list_documents(std::filesystem::path const& file_or_folder);

} // namespace vembra::ingestor
