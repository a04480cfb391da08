#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::records {

class RecordTable;
struct EnumTexts;

// Where a vault's changes are left for the user's other devices.
enum class SyncProviderKind : uint8_t { GoogleDrive, OneDrive, LocalFileSystem, S3, WebDav, EnterpriseMesh };
EnumTexts const& texts_of(SyncProviderKind);

enum class SyncSchedule : uint8_t { ManualOnly, Periodic5Min, Periodic15Min, Periodic1Hour, OnIdleOrLock };
EnumTexts const& texts_of(SyncSchedule);

// How a vault is synchronised. Passwords and secret keys are kept elsewhere.
struct SyncConfiguration {
    SyncProviderKind provider = SyncProviderKind::LocalFileSystem;
    SyncSchedule schedule = SyncSchedule::Periodic15Min;
    std::optional<std::string> local_backup_dir;
    std::optional<std::string> custom_cloud_folder;
    bool auto_sync_on_lock = true;
    bool auto_compaction = true;
    std::optional<std::string> s3_endpoint;
    std::optional<std::string> s3_bucket;
    std::optional<std::string> s3_region;
    std::optional<std::string> s3_access_key_id;
    std::optional<std::string> webdav_url;
    std::optional<std::string> webdav_username;

    static RecordTable const& record();
    bool operator==(SyncConfiguration const&) const = default;
};

// What synchronising a vault has moved so far.
struct SyncBandwidthStats {
    uint64_t total_bytes_uploaded = 0;
    uint64_t total_bytes_downloaded = 0;
    uint64_t raw_payload_bytes = 0;
    uint64_t compressed_bytes = 0;
    float compression_ratio = 1;
    float estimated_annual_mb = 2.5;
    uint64_t total_segments_pushed = 0;
    uint64_t total_segments_pulled = 0;
    uint64_t last_sync_duration_ms = 0;

    static RecordTable const& record();
    bool operator==(SyncBandwidthStats const&) const = default;
};

// Tells other devices that a record was deleted.
struct SyncTombstoneRecord {
    std::string tombstone_id; // "entity:kind"
    std::string vault_id;
    std::string origin_device_id;
    std::string hlc_timestamp;
    std::string entity_type;
    std::string entity_id;
    int64_t created_at_ms = 0;

    static RecordTable const& record();
    bool operator==(SyncTombstoneRecord const&) const = default;
};

} // namespace vembra::records
