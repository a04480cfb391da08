#pragma once

#include "base/lru_cache.h"
#include "sync/stores/cloud_drive.h"

namespace vembra::sync {

// The part of the user's Google Drive that only this program sees. It knows no folders, and holds several files of one
// name if it is told to.
class GoogleDriveSyncProvider : public CloudDriveProvider {
public:
    GoogleDriveSyncProvider(
        std::string service, std::optional<std::string> access_token, std::shared_ptr<net::HttpClient> client)
        : CloudDriveProvider("Google Drive", std::move(service), std::move(access_token), std::move(client))
    {
    }

    std::string_view name() const override { return "GoogleDriveSyncProvider"; }
    records::SyncProviderKind kind() const override { return records::SyncProviderKind::GoogleDrive; }

    Result<std::vector<RemoteSegment>> list_segments(std::string_view vault_id, std::string_view device_id) override;
    Result<std::vector<std::string>> list_devices(std::string_view vault_id) override;
    Result<void> upload_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView) override;
    Result<Bytes> download_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;
    Result<void> delete_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;

private:
    using Identifiers = std::vector<std::string>; // of all files with one name, the newest first
    Result<std::vector<File>> list(std::string_view prefix, std::string const& condition = "");
    Result<Identifiers> look_up(std::string const& name);
    Result<Identifiers> known_or_looked_up(std::string const& name);
    Result<void> remove(std::string const& identifier);
    void remember(std::string const& name, Identifiers);

    std::mutex m_mutex;
    LruCache<std::string, Identifiers> m_identifiers {4096};
};

} // namespace vembra::sync
