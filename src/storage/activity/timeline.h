#pragma once

#include "base/time.h"
#include "storage/storage.h"

namespace vembra::records {
class RecordTable;
struct EnumTexts;
} // namespace vembra::records

namespace vembra::storage {

enum class RecentActivityKind : uint8_t { Document, CodeEdit, Decision };
records::EnumTexts const& texts_of(RecentActivityKind);

// Something that the user did lately, ready to be shown.
struct RecentActivityItem {
    std::string id;
    RecentActivityKind kind = RecentActivityKind::Document;
    std::string title;
    int64_t timestamp_ms = 0;
    std::string time_formatted; // "09:05 AM"
    std::string app_name;
    std::string meta_badge; // changed lines, time spent or category
    std::string subtitle;
    std::optional<std::string> file_path;
    std::optional<uint32_t> lines_added;
    std::optional<uint32_t> lines_removed;
    std::optional<uint64_t> page_number;
    std::optional<std::string> quote_excerpt;
    std::optional<std::string> project_name;
    std::optional<std::string> diff_text;

    static records::RecordTable const& record();
};

// The latest edits, documents, decisions and windows with documents of a vault in one list, newest first.
Result<std::vector<RecentActivityItem>> build_recent_activity_timeline(
    Connection&, ColumnCipher const&, size_t limit, TimeZone const& = TimeZone::local());

std::string format_time_of_day(int64_t ms, TimeZone const&); // "09:05 AM"

// A text of more than `most` bytes ends with "..." behind its first `cut` ones.
std::string truncate_with_ellipsis(std::string_view, size_t most, size_t cut);

} // namespace vembra::storage
