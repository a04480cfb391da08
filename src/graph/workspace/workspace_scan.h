#pragma once

#include "graph/workspace/source_modules.h"

#include <filesystem>
#include <functional>

namespace vembra::graph {

// What may be taken out of a file, given what stands in it. All of it without one.
using FileFilter = std::function<std::string(std::filesystem::path const&, std::string const& content)>;

// What a project's folder tells about its parts.
struct WorkspaceScan {
    std::vector<std::string> dependencies; // packages that its manifests name
    std::vector<WorkspaceModule> modules;
};

// Reads manifests and source files, of a large project only the first ones. What can't be read is skipped; nothing
// outside the folder is looked at.
WorkspaceScan scan_workspace(std::filesystem::path const& folder, FileFilter const& = {});

// What its files are written in, the most of them first.
std::vector<std::string> workspace_languages(std::filesystem::path const& folder);

// How the project introduces itself: the first paragraph of its README. Empty when there is none.
std::string workspace_introduction(std::filesystem::path const& folder, FileFilter const& = {});

// Equal as long as nothing has changed that a scan could see.
std::string workspace_fingerprint(std::filesystem::path const& folder);

// The folders that hold what others made, or what can be made again.
bool is_skipped_dir(std::string_view name);

} // namespace vembra::graph
