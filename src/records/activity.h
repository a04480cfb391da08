#pragma once

#include "records/app_category.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {

class RecordTable;
struct EnumTexts;

enum class WorkActionKind : uint8_t { ReadDocument, EditedFile, GitDiff, ViewportCapture };
std::string_view work_action_kind_as_str(WorkActionKind); // "read_document": in the table; JSON has "readDocument"
EnumTexts const& texts_of(WorkActionKind);

// One thing that the user did, with the session in which it happened and the document that it touched.
struct WorkAction {
    std::string action_id;
    std::optional<std::string> session_id;
    std::optional<std::string> artifact_id;
    std::string vault_id;
    WorkActionKind action_kind = WorkActionKind::ReadDocument;
    std::string summary;
    uint32_t lines_added = 0;
    uint32_t lines_removed = 0;
    int64_t timestamp_ms = 0;
    std::string hlc_timestamp;
    std::optional<std::string> diff_patch;

    static RecordTable const& record();
    bool operator==(WorkAction const&) const = default;
};

// A span of time in which one window was in the foreground.
struct ActivitySession {
    std::string id;
    std::string vault_id;
    std::optional<std::string> origin_device_id;
    std::optional<std::string> hlc_timestamp;
    std::optional<std::string> focus_block_id;
    std::string app_name;
    std::optional<std::string> executable_path;
    AppCategory app_category = AppCategory::General;
    std::string window_title;
    std::optional<std::string> project_name;
    std::optional<std::string> file_path;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_branch;
    std::optional<std::string> git_commit_hash;
    std::optional<std::string> staged_commit_message;
    std::optional<std::string> programming_language;
    std::optional<std::string> url_domain;
    std::optional<std::string> browser_url;
    bool is_uwp = false; // a packaged application of Windows
    int64_t start_time = 0; // ms
    int64_t end_time = 0;
    int64_t duration_seconds = 0;
    int64_t idle_seconds = 0;

    static RecordTable const& record();
    bool operator==(ActivitySession const&) const = default;
};

// Consecutive sessions that were one piece of work, with the short looks elsewhere that didn't interrupt it.
struct FocusBlock {
    std::string id;
    std::string vault_id;
    std::optional<std::string> project_name;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_branch;
    AppCategory app_category = AppCategory::General;
    std::string dominant_app;
    std::vector<std::string> window_titles;
    std::vector<std::string> touched_files;
    std::vector<std::string> session_ids;
    uint64_t session_count = 0;
    uint32_t micro_switches_absorbed = 0;
    int64_t start_time = 0; // ms
    int64_t end_time = 0;
    int64_t duration_seconds = 0;
    int64_t idle_seconds = 0;
    std::string summary_text;
    bool embedded = false; // told on the way only
    std::optional<std::string> origin_device_id;
    std::optional<std::string> hlc_timestamp;
    int64_t updated_at_ms = 0; // when it was stored

    static RecordTable const& record();
    bool operator==(FocusBlock const&) const = default;
};

} // namespace vembra::records
