#include "records/standup.h"

#include "records/record.h"

#include <nlohmann/json.hpp>

namespace vembra::records {

RecordTable const& GitFileDiffStat::record()
{
    using D = GitFileDiffStat;
    static RecordTable const table("GitFileDiffStat", "",
        {
            field(&D::file_path, "file_path"),
            field(&D::lines_added, "lines_added"),
            field(&D::lines_removed, "lines_removed"),
            field(&D::diff_snippet, "diff_snippet"),
        });
    return table;
}

RecordTable const& StandupProjectSummary::record()
{
    using S = StandupProjectSummary;
    static RecordTable const table("StandupProjectSummary", "",
        {
            field(&S::project_name, "project_name"),
            field(&S::duration_seconds, "duration_seconds"),
            field(&S::git_branch, "git_branch"),
            field(&S::workspace_path, "workspace_path"),
            field(&S::achievements, "achievements"),
            field(&S::touched_files, "touched_files"),
            field(&S::staged_notes, "staged_notes"),
            field(&S::commit_messages, "commit_messages"),
            field(&S::working_tree_diffs, "working_tree_diffs"),
        });
    return table;
}

std::string project_summaries_to_json(std::vector<StandupProjectSummary> const& summaries)
{
    return nlohmann::json::parse(serialize(summaries)).dump(); // its objects are sorted
}

} // namespace vembra::records
