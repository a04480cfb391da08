#pragma once

#include "records/sync.h"
#include "sync/engine.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::daemon::sync {

// A computer that shares the vault.
struct SyncPeerDevice {
    std::string device_id;
    std::optional<std::string> device_name;
    std::string last_seen_hlc = "never";
    int64_t last_synced_at_ms = 0;
    uint64_t segments_synced = 0; // that the store has of it
    bool is_current_device = false;
    bool keeps_other_memory = false; // until the two are joined with the passphrase chosen there

    static records::RecordTable const& record();
};

// Which passphrase the user has to type before the computers can share anything.
enum class NeededPassphrase : uint8_t { None, New, OfOtherComputers };
records::EnumTexts const& texts_of(NeededPassphrase);

// How the active vault is shared, as the window shows it.
struct SyncStatusSnapshot {
    std::string active_vault_id;
    std::string device_id;
    std::optional<std::string> device_name;
    bool is_syncing = false;
    records::SyncConfiguration config;
    records::SyncBandwidthStats stats;
    std::vector<SyncPeerDevice> peer_devices; // this one first, then by when they were last heard from
    std::optional<std::string> last_synced_hlc;
    std::optional<int64_t> last_sync_time_ms;
    std::optional<std::string> last_sync_error;
    uint64_t pending_oplog_count = 0; // of all kinds of records, and deletions
    uint64_t pending_tombstones_count = 0;
    std::optional<std::string> state; // "syncing", "idle", "offline" or "synced"
    std::optional<std::string> error;
    std::optional<int64_t> last_synced; // when, once more
    bool is_configured = false; // somebody chose where the files lie
    NeededPassphrase needed_passphrase = NeededPassphrase::None;

    static records::RecordTable const& record();
};

// A store refuses the credentials that it has taken before.
struct SyncAuthExpiredPayload {
    std::string provider; // "GoogleDrive"
    std::string message;

    static records::RecordTable const& record();
};
SyncAuthExpiredPayload expired_sign_in(records::SyncProviderKind);

// What a store has of one computer.
struct StoredDevice {
    std::string device_id;
    std::optional<std::string> name;
    uint64_t segments = 0;
};
// Asks the store, which may take a while.
std::vector<StoredDevice> list_stored_devices(DaemonRuntimeState&, VaultId const&);

SyncStatusSnapshot build_sync_status_snapshot(DaemonRuntimeState&, VaultId const&, std::vector<StoredDevice> const&);

} // namespace vembra::daemon::sync
