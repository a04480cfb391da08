#pragma once

#include "base/lru_cache.h"
#include "records/standup.h"
#include "resolver/shared_cache.h"
#include "resolver/workspace_names.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

// What git repositories tell about the work in them. They are read without trusting them: nothing that stands in a
// repository can make a program run.
namespace vembra::resolver::git {

struct RepositoryLocation {
    std::filesystem::path root; // the folder that holds ".git"
    std::filesystem::path git_dir; // this work tree's own data
    std::filesystem::path common_dir; // what all work trees of the repository share
};

struct RepositoryInfo {
    std::string root_path;
    std::string repository_name;
    std::vector<std::string> staged_files; // "M notes.txt"
    std::optional<std::string> branch; // "HEAD@0123456" when a commit is checked out instead
    std::optional<std::string> head_commit_short;
    std::optional<std::string> remote_url; // without credentials
    std::optional<std::string> staged_message; // what the next commit is about
    std::optional<std::string> last_commit_message;
    bool is_detached_head = false;
};

using records::GitFileDiffStat;

// What is known about repositories, for all threads.
class ResolverCaches {
public:
    WorkspaceNameCache workspace_names;
    struct Changes {
        std::vector<GitFileDiffStat> files;
        std::filesystem::file_time_type staged_at;
        std::chrono::steady_clock::time_point at;
    };
    SharedCache<Changes> changes {512}; // by root
    // What may be told of a changed file, given its changes; all of them without one.
    std::function<std::string(std::filesystem::path const&, std::string const& changes)> filter = {};

private:
    friend std::optional<RepositoryInfo> inspect_repository(ResolverCaches&, std::filesystem::path const&);

    // When the files last changed that tell of commits, staged changes and messages.
    using ChangeFingerprint = std::array<std::optional<std::filesystem::file_time_type>, 6>;
    struct Inspection {
        std::optional<RepositoryInfo> info;
        ChangeFingerprint fingerprint;
        uint64_t rules = 0; // of the user, that it was read by
        std::chrono::steady_clock::time_point at;
    };
    static ChangeFingerprint fingerprint_of(std::filesystem::path const& git_dir);

    std::shared_mutex m_mutex;
    LruCache<std::string, Inspection> m_inspections {512}; // by root
};

// The repository around a file or folder.
std::optional<RepositoryLocation> find_repository(std::filesystem::path const&);
std::filesystem::path name_of(RepositoryLocation const&); // its folder's, also when a link has led there

// Its state, at most 15 seconds old. Nothing where there is no repository or its HEAD can't be read.
std::optional<RepositoryInfo> inspect_repository(ResolverCaches&, std::filesystem::path const&);

bool is_object_id(std::string_view); // of a commit, whole
std::string short_commit_id(std::string_view id);
std::string display_path(std::filesystem::path const&); // as people read it
// Where the references and settings lie that all work trees of a repository share.
std::filesystem::path resolve_common_dir(std::filesystem::path const& git_dir);

// The branch that is checked out around a path; nothing where there is no repository or no branch.
std::optional<std::string> read_git_head_branch(std::filesystem::path const&);

} // namespace vembra::resolver::git
