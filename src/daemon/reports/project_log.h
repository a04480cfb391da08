#pragma once

#include "records/activity.h"
#include "records/standup.h"
#include "resolver/git.h"

#include <map>
#include <string>
#include <vector>

namespace vembra::daemon {

// What sessions add up to, project by project.
class ProjectLog {
public:
    explicit ProjectLog(size_t most_achievements)
        : m_most_achievements(most_achievements)
    {
    }

    void add(records::ActivitySession const&);
    // What the repositories tell that no window has shown: changes, branches, commits.
    void look_at_repositories(resolver::git::ResolverCaches&);

    std::vector<records::StandupProjectSummary> summaries() const; // by name
    std::map<std::string, records::StandupProjectSummary> const& projects() const { return m_projects; }
    std::map<std::string, resolver::git::RepositoryInfo> const& repositories() const { return m_repositories; }
    int64_t total_seconds() const { return m_total_seconds; }

    // The project's name; work on none goes by its program: "firefox-esr (Browsing)".
    static std::string key_of(records::ActivitySession const&);

private:
    size_t m_most_achievements;
    std::map<std::string, records::StandupProjectSummary> m_projects;
    std::map<std::string, resolver::git::RepositoryInfo> m_repositories; // of the projects that have one
    int64_t m_total_seconds = 0;
};

int64_t whole_minutes(int64_t seconds); // rounded up
std::string changed_file(records::GitFileDiffStat const&); // "src/main.py (+3/-1)"
// Whether two paths are one file, one of them perhaps seen from a folder on the way to it.
bool is_same_file(std::string_view path, std::string_view other);

} // namespace vembra::daemon
