#pragma once

#include "records/app_category.h"
#include "records/documents.h"
#include "storage/storage.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace vembra::daemon {

// An activity session or a focus block: one stretch of work, and what is shown of it or opened again.
struct WorkSpan {
    std::string id;
    VaultId vault;
    int64_t start_time = 0;
    int64_t end_time = 0;
    std::string headline; // the window's title, or the block's summary
    std::string app_name;
    records::AppCategory app_category = records::AppCategory::General;
    std::optional<std::string> origin_device_id;
    std::optional<std::string> project_name;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_branch;
    std::vector<std::string> files; // that it names itself
    bool is_session = true;
};

// In whatever vault it is. ErrorCode::NotFound when there is none.
Result<WorkSpan> find_work_span(storage::Storage&, std::string_view id);

struct TouchedFile {
    std::filesystem::path path;
    bool exists = false;
    uint32_t lines_added = 0;
    uint32_t lines_removed = 0;
    std::optional<uint32_t> line; // of the first change
};
// Those that its work actions name, newest first, and then its own; each path once.
std::vector<TouchedFile> touched_files(storage::Storage&, WorkSpan const&, size_t most_actions);

// Documents that were used at that time.
std::vector<records::DocumentArtifact> documents_around(storage::Storage&, WorkSpan const&);

} // namespace vembra::daemon
