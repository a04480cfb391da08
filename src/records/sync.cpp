#include "records/sync.h"

#include "records/record.h"

namespace vembra::records {

EnumTexts const& texts_of(SyncProviderKind)
{
    using enum SyncProviderKind;
    static EnumTexts const texts {
        .names = {"googleDrive", "oneDrive", "localFileSystem", "s3", "webDav", "enterpriseMesh"},
        .spellings = {{"GoogleDrive", int(GoogleDrive)}, {"googleDrive", int(GoogleDrive)},
            {"google_drive", int(GoogleDrive)}, {"OneDrive", int(OneDrive)}, {"oneDrive", int(OneDrive)},
            {"one_drive", int(OneDrive)}, {"LocalFileSystem", int(LocalFileSystem)},
            {"localFileSystem", int(LocalFileSystem)}, {"local_file_system", int(LocalFileSystem)},
            {"local_fs", int(LocalFileSystem)}, {"S3", int(S3)}, {"r2", int(S3)}, {"s3", int(S3)},
            {"WebDav", int(WebDav)}, {"webDav", int(WebDav)}, {"web_dav", int(WebDav)}, {"webdav", int(WebDav)},
            {"EnterpriseMesh", int(EnterpriseMesh)}, {"enterpriseMesh", int(EnterpriseMesh)},
            {"enterprise_mesh", int(EnterpriseMesh)}},
    };
    return texts;
}

EnumTexts const& texts_of(SyncSchedule)
{
    using enum SyncSchedule;
    static EnumTexts const texts {
        .names = {"manualOnly", "periodic5Min", "periodic15Min", "periodic1Hour", "onIdleOrLock"},
        .spellings = {{"ManualOnly", int(ManualOnly)}, {"manualOnly", int(ManualOnly)},
            {"manual_only", int(ManualOnly)}, {"Periodic5Min", int(Periodic5Min)}, {"periodic5Min", int(Periodic5Min)},
            {"periodic_5_min", int(Periodic5Min)}, {"Periodic15Min", int(Periodic15Min)},
            {"periodic15Min", int(Periodic15Min)}, {"periodic_15_min", int(Periodic15Min)},
            {"Periodic1Hour", int(Periodic1Hour)}, {"periodic1Hour", int(Periodic1Hour)},
            {"periodic_1_hour", int(Periodic1Hour)}, {"OnIdleOrLock", int(OnIdleOrLock)},
            {"onIdleOrLock", int(OnIdleOrLock)}, {"on_idle_or_lock", int(OnIdleOrLock)}},
    };
    return texts;
}

RecordTable const& SyncConfiguration::record()
{
    using C = SyncConfiguration;
    static RecordTable const table("SyncConfiguration", "",
        {
            field(&C::provider, "provider"),
            field(&C::schedule, "schedule"),
            field(&C::local_backup_dir, "local_backup_dir"),
            field(&C::custom_cloud_folder, "custom_cloud_folder"),
            field(&C::auto_sync_on_lock, "auto_sync_on_lock"),
            field(&C::auto_compaction, "auto_compaction"),
            field(&C::s3_endpoint, "s3_endpoint"),
            field(&C::s3_bucket, "s3_bucket"),
            field(&C::s3_region, "s3_region"),
            field(&C::s3_access_key_id, "s3_access_key_id"),
            field(&C::webdav_url, "webdav_url"),
            field(&C::webdav_username, "webdav_username"),
        });
    return table;
}

RecordTable const& SyncBandwidthStats::record()
{
    using S = SyncBandwidthStats;
    static RecordTable const table("SyncBandwidthStats", "",
        {
            field(&S::total_bytes_uploaded, "total_bytes_uploaded"),
            field(&S::total_bytes_downloaded, "total_bytes_downloaded"),
            field(&S::raw_payload_bytes, "raw_payload_bytes"),
            field(&S::compressed_bytes, "compressed_bytes"),
            field(&S::compression_ratio, "compression_ratio"),
            field(&S::estimated_annual_mb, "estimated_annual_mb"),
            field(&S::total_segments_pushed, "total_segments_pushed"),
            field(&S::total_segments_pulled, "total_segments_pulled"),
            field(&S::last_sync_duration_ms, "last_sync_duration_ms"),
        });
    return table;
}

RecordTable const& SyncTombstoneRecord::record()
{
    using T = SyncTombstoneRecord;
    static RecordTable const table("SyncTombstoneRecord", "",
        {
            field(&T::tombstone_id, "tombstone_id"),
            field(&T::vault_id, "vault_id"),
            field(&T::origin_device_id, "origin_device_id"),
            field(&T::hlc_timestamp, "hlc_timestamp"),
            field(&T::entity_type, "entity_type"),
            field(&T::entity_id, "entity_id"),
            field(&T::created_at_ms, "created_at_ms"),
        });
    return table;
}

} // namespace vembra::records
