#pragma once

#include "storage/storage.h"

#include <string>
#include <vector>

namespace vembra::storage {

// What was done in a project lately.
struct ProjectActivityContext {
    std::string project_name;
    std::vector<std::string> apps; // those of most sessions first
    std::vector<std::string> window_titles; // newest first, each once; so are the next two
    std::vector<std::string> work_summaries;
    std::vector<std::string> document_titles;
    std::optional<std::string> root_path;
    std::optional<std::string> git_remote;
    std::optional<std::string> last_branch;
    int64_t total_seconds = 0; // of the sessions that were read
    uint64_t session_count = 0;
};
Result<ProjectActivityContext> query_project_context(
    Connection&, ColumnCipher const&, std::string_view project_name, size_t most_sessions);

} // namespace vembra::storage
