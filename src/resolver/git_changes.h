#pragma once

#include "resolver/git.h"

#include <optional>
#include <vector>

namespace vembra::resolver::git {

// A file that isn't as it was committed.
struct ChangedFile {
    std::string path; // below the work tree
    std::vector<std::string> patch; // "@@ -3 +3,2 @@", "-what stood there", "+what stands there", "+now"
    uint32_t lines_added = 0;
    uint32_t lines_removed = 0;
    bool was_committed = true; // in any form
};
// All that git was told of, as they are now; nothing where it can't tell, or is at work on the files itself.
std::optional<std::vector<ChangedFile>> read_changed_files(RepositoryLocation const&);
// Those that it hasn't been told of, nor is to leave alone. Looks through all folders.
std::optional<std::vector<std::string>> list_new_files(RepositoryLocation const&, std::chrono::milliseconds patience);

// Of the repository around a path, at most 5 seconds old; nothing where there is none.
std::optional<std::vector<GitFileDiffStat>> cached_repo_context(ResolverCaches&, std::filesystem::path const&);
std::vector<GitFileDiffStat> last_commit_changes(ResolverCaches const&, std::filesystem::path const&);
// "4e834ef 2026-12-31 Slate it is (plan.md, bill.md)", the newest first.
std::vector<std::string> recent_commits(std::filesystem::path const&, size_t count);

} // namespace vembra::resolver::git
