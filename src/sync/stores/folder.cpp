#include "sync/stores/folder.h"

#include "base/text.h"
#include "platform/files.h"
#include "sync/stores/segment_names.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>

namespace vembra::sync {

namespace fs = std::filesystem;

// Calls `visit` for what a folder holds under a readable name. One that doesn't exist holds nothing.
template <typename Visit> static Result<void> each_entry(fs::path const& folder, char const* failure, Visit visit)
{
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (std::string const name = entry->path().filename().string(); text::is_valid(name))
            visit(*entry, name);
    }
    if (error && error != std::errc::no_such_file_or_directory)
        return fail(ErrorCode::Io, fmt::format("{} {}: {}", failure, folder.string(), error.message()));
    return {};
}

fs::path LocalFileSystemSyncProvider::devices_folder(std::string_view vault_id) const
{
    return m_root / sanitize_path_segment(vault_id) / "devices";
}

fs::path LocalFileSystemSyncProvider::device_folder(std::string_view vault_id, std::string_view device_id) const
{
    return devices_folder(vault_id) / sanitize_path_segment(device_id);
}

Result<std::vector<RemoteSegment>> LocalFileSystemSyncProvider::list_segments(
    std::string_view vault_id, std::string_view device_id)
{
    std::vector<RemoteSegment> segments;
    TRY(each_entry(device_folder(vault_id, device_id), "Failed to read device segments directory",
        [&](fs::directory_entry const& entry, std::string const& name) {
            std::error_code gone;
            if (!entry.is_regular_file(gone))
                return;
            auto const size = entry.file_size(gone);
            if (auto segment = build_remote_segment(name, device_id, gone ? 0 : size, name))
                segments.push_back(std::move(*segment));
        }));
    sort_segments(segments);
    return segments;
}

Result<std::vector<std::string>> LocalFileSystemSyncProvider::list_devices(std::string_view vault_id)
{
    std::vector<std::string> devices;
    TRY(each_entry(devices_folder(vault_id), "Failed to list devices under",
        [&](fs::directory_entry const& entry, std::string const& name) {
            std::error_code gone;
            if (entry.is_directory(gone))
                devices.push_back(name);
        }));
    std::ranges::sort(devices);
    m_is_used = m_is_used || !devices.empty();
    return devices;
}

Result<void> LocalFileSystemSyncProvider::upload_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView bytes)
{
    TRY(check_file_name(file_name));
    fs::path const folder = device_folder(vault_id, device_id);
    std::error_code ignored;
    if (m_is_used && !fs::exists(folder.parent_path(), ignored)) // the disk under it was taken away just now
        return fail(ErrorCode::Io, fmt::format("The folder {} has gone", folder.parent_path().string()));
    if (auto const made = platform::create_folders(folder); !made)
        return fail(made.error().prefixed("Failed to create directory "));
    if (auto const written = platform::replace_file(folder / file_name, bytes); !written)
        return fail(written.error().prefixed("Failed to write data to "));
    return {};
}

Result<Bytes> LocalFileSystemSyncProvider::download_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    TRY(check_file_name(file_name));
    fs::path const file = device_folder(vault_id, device_id) / file_name;
    std::error_code ignored; // reading it tells better what is wrong
    if (fs::exists(file, ignored) && !fs::is_regular_file(file, ignored))
        return fail(ErrorCode::Io, fmt::format("Failed to read segment file {}: not a file", file.string()));
    auto content = platform::read_file(file);
    if (!content)
        return fail(std::move(content).error().prefixed("Failed to read segment file "));
    if (!*content)
        return fail(ErrorCode::NotFound, fmt::format("Segment file not found: {}", file.string()));
    return std::move(**content);
}

Result<void> LocalFileSystemSyncProvider::delete_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    TRY(check_file_name(file_name));
    fs::path const file = device_folder(vault_id, device_id) / file_name;
    std::error_code error;
    if (!fs::remove(file, error) && error)
        return fail(
            ErrorCode::Io, fmt::format("Failed to remove obsolete segment {}: {}", file.string(), error.message()));
    return {};
}

Result<bool> LocalFileSystemSyncProvider::remove_device(std::string_view vault_id, std::string_view device_id)
{
    fs::path const folder = device_folder(vault_id, device_id);
    std::error_code error;
    auto const changed_at = fs::last_write_time(folder, error);
    if (error || fs::file_time_type::clock::now() - changed_at < std::chrono::hours(1))
        return false;
    bool const is_removed = fs::remove(folder, error);
    if (error && error != std::errc::directory_not_empty)
        return fail(ErrorCode::Io,
            fmt::format("Failed to remove stale device directory {}: {}", folder.string(), error.message()));
    return is_removed;
}

} // namespace vembra::sync
