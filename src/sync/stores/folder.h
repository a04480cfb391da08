#pragma once

#include "sync/stores/provider.h"

#include <atomic>
#include <filesystem>

namespace vembra::sync {

// A plain folder: on this machine, on the network, or one that the client of a cloud keeps in step. `kind` tells which
// cloud that is.
class LocalFileSystemSyncProvider : public SyncProvider {
public:
    explicit LocalFileSystemSyncProvider(
        std::filesystem::path root, records::SyncProviderKind kind = records::SyncProviderKind::LocalFileSystem)
        : m_root(std::move(root))
        , m_kind(kind)
    {
    }

    std::string_view name() const override { return "LocalFileSystemSyncProvider"; }
    records::SyncProviderKind kind() const override { return m_kind; }
    bool is_ready() const override { return true; }

    Result<std::vector<RemoteSegment>> list_segments(std::string_view vault_id, std::string_view device_id) override;
    Result<std::vector<std::string>> list_devices(std::string_view vault_id) override;
    Result<void> upload_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView) override;
    Result<Bytes> download_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;
    Result<void> delete_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;
    // Only a folder that is empty, and was for an hour: others may still have to read what is there, and a computer
    // that has just come may be about to write.
    Result<bool> remove_device(std::string_view vault_id, std::string_view device_id) override;

private:
    std::filesystem::path devices_folder(std::string_view vault_id) const;
    std::filesystem::path device_folder(std::string_view vault_id, std::string_view device_id) const;

    std::atomic<bool> m_is_used = false; // there were computers in it
    std::filesystem::path const m_root;
    records::SyncProviderKind const m_kind;
};

} // namespace vembra::sync
