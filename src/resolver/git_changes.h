#pragma once

#include "resolver/git.h"

#include <optional>
#include <vector>

namespace vembra::resolver::git {

// Of the repository around a path, at most 5 seconds old; nothing where there is none.
std::optional<std::vector<GitFileDiffStat>> cached_repo_context(ResolverCaches&, std::filesystem::path const&);
std::vector<GitFileDiffStat> last_commit_changes(std::filesystem::path const&);
// "4e834ef 2026-12-31 Slate it is (plan.md, bill.md)", the newest first.
std::vector<std::string> recent_commits(std::filesystem::path const&, size_t count);

} // namespace vembra::resolver::git
