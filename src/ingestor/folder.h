#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace vembra::ingestor {

struct LeftOut {
    std::filesystem::path path;
    std::string reason; // as people read it
};

struct FolderContent {
    std::vector<std::filesystem::path> documents;
    std::vector<LeftOut> left_out; // what its user may miss
};

// The file, or all files below the folder that a person may have put there: nothing hidden, and nothing that programs
// keep for themselves.
FolderContent list_documents(std::filesystem::path const& file_or_folder);

// The same for one folder without those below it, which come one by one. Gives why it can't be read.
std::error_code each_document(std::filesystem::path const& folder,
    std::function<void(std::filesystem::directory_entry const&)> const& visit_document,
    std::function<void(std::filesystem::directory_entry const&)> const& visit_folder);

} // namespace vembra::ingestor
