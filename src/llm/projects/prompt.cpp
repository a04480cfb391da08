#include "llm/projects/prompt.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

static std::string listed(std::vector<std::string> const& entries, size_t most)
{
    std::string lines;
    for (size_t i = 0; i < std::min(most, entries.size()); ++i)
        lines += fmt::format("- {}\n", entries[i]);
    return lines;
}

std::string workspace_prompt(WorkspaceContextBundle const& bundle)
{
    constexpr size_t MOST_WINDOWS = 15;
    constexpr size_t MOST_SUMMARIES = 10;
    constexpr size_t MOST_DOCUMENTS = 8;
    std::string text = fmt::format(
        "Analyze this workspace telemetry bundle and extract structured project intelligence in JSON:\n\n"
        "Project Name: {}\nRoot Path: {}\nGit Remote: {}\nLast Branch: {}\nTotal Focus Time: {}s across {} sessions\n"
        "Dominant Applications: {}\n\nRecent Active Window Titles & Files:\n",
        bundle.project_name, bundle.root_path.value_or("None"), bundle.git_remote.value_or("None"),
        bundle.last_branch.value_or("None"), bundle.total_seconds, bundle.session_count, text::join(bundle.apps, ", "));
    text += listed(bundle.window_titles, MOST_WINDOWS);
    if (!bundle.introduction.empty())
        text += fmt::format("\nIntroduction in its README:\n{}\n", bundle.introduction);
    if (!bundle.work_summaries.empty())
        text += "\nRecent Code & Work Diffs:\n" + listed(bundle.work_summaries, MOST_SUMMARIES);
    if (!bundle.document_titles.empty())
        text += "\nLinked Documents & Papers:\n" + listed(bundle.document_titles, MOST_DOCUMENTS);
    if (!bundle.open_points.empty())
        text += "\nOpen Points:\n" + listed(bundle.open_points, bundle.open_points.size());
    return text;
}

} // namespace vembra::llm
