#pragma once

#include "sync/stores/cloud_drive.h"

namespace vembra::sync {

// The folder that the user's OneDrive keeps for this program.
class OneDriveSyncProvider : public CloudDriveProvider {
public:
    OneDriveSyncProvider(
        std::string service, std::optional<std::string> access_token, std::shared_ptr<net::HttpClient> client)
        : CloudDriveProvider("OneDrive", std::move(service), std::move(access_token), std::move(client))
    {
    }

    std::string_view name() const override { return "OneDriveSyncProvider"; }
    records::SyncProviderKind kind() const override { return records::SyncProviderKind::OneDrive; }

    Result<std::vector<RemoteSegment>> list_segments(std::string_view vault_id, std::string_view device_id) override;
    Result<std::vector<std::string>> list_devices(std::string_view vault_id) override;
    Result<void> upload_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView) override;
    Result<Bytes> download_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;
    Result<void> delete_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;

private:
    std::string devices_address(std::string_view vault_id) const;
    std::string device_address(std::string_view vault_id, std::string_view device_id) const;
    Result<std::string> file_address(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) const;
    Result<std::vector<File>> list(std::string const& folder_address);
};

} // namespace vembra::sync
