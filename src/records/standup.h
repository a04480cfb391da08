#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {

class RecordTable;

// Changes of one file of a repository that aren't committed yet, staged or not.
struct GitFileDiffStat {
    std::string file_path; // below the repository's root
    uint32_t lines_added = 0;
    uint32_t lines_removed = 0;
    std::optional<std::string> diff_snippet; // the first 100 lines of it

    static RecordTable const& record();
    bool operator==(GitFileDiffStat const&) const = default;
};

// What a day brought for one project.
struct StandupProjectSummary {
    std::string project_name;
    int64_t duration_seconds = 0;
    std::optional<std::string> git_branch;
    std::optional<std::string> workspace_path;
    std::vector<std::string> achievements;
    std::vector<std::string> touched_files;
    std::vector<std::string> staged_notes;
    std::vector<std::string> commit_messages;
    std::vector<GitFileDiffStat> working_tree_diffs;

    static RecordTable const& record();
};

// The summaries as they stand in a report's JSON, whose keys are sorted.
std::string project_summaries_to_json(std::vector<StandupProjectSummary> const&);

} // namespace vembra::records
