#pragma once

#include "records/intelligence.h"
#include "storage/activity/project_context.h"

#include <filesystem>
#include <functional>

namespace vembra::llm {

// What is known about a project when it is described.
struct WorkspaceContextBundle : storage::ProjectActivityContext {
    std::vector<std::string> open_points; // that the user has noted
    std::string introduction; // by which the project introduces itself
    std::vector<std::string> languages; // that its files are written in
    // What may be taken out of the project's files.
    std::function<std::string(std::filesystem::path const&, std::string const& content)> filter = {};
};

// Describes a project from what was done in it, without a model. It looks at the project's folder for the files that
// tell its kind.
records::NeuralWorkspaceIntelligence synthesize_deterministic(WorkspaceContextBundle const&, int64_t now_ms);

} // namespace vembra::llm
