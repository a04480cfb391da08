#pragma once

#include "collector/activity_collector.h"
#include "records/app_category.h"
#include "records/vault_id.h"
#include "resolver/git.h"

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::daemon {

// The work that a window shows, once the files and the repository behind it were looked at.
struct WindowWork {
    std::string app_name;
    std::string title; // as it is to be shown later
    std::string executable_path;
    std::optional<std::string> page_address;
    std::optional<std::string> project;
    std::optional<std::string> workspace_path;
    std::optional<std::string> document_path; // or only a name
    bool may_be_new_document = false; // that had no name until it was written a moment ago
    bool shows_blocked_file = false; // or folder, also one that is no document
    std::optional<std::string> git_branch;
    std::optional<std::string> git_commit;
    std::optional<std::string> git_remote;
    std::optional<std::string> staged_message;
    std::optional<std::string> language;
    std::optional<std::string> site;
    records::AppCategory category = records::AppCategory::General;
    records::AppCategory window_category = records::AppCategory::General; // whatever document it shows

    uint32_t window = 0; // its number on the desktop
    VaultId vault; // whose work it is
    bool is_idle = false;
    uint32_t idle_seconds = 0;
    int64_t time_ms = 0;
};

WindowWork resolve_window(resolver::git::ResolverCaches&, collector::ForegroundSample const&);

} // namespace vembra::daemon
