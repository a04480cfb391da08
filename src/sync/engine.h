#pragma once

#include "base/result.h"
#include "records/sync.h"
#include "records/vault_id.h"
#include "sync/stores/provider.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Rounds between the computers of one user. Each leaves what was written on it in a store, sealed with the vault's
// archive key, and takes over what the others left there.
namespace vembra::storage {
class Storage;
}

namespace vembra::sync {

// What a pass came to.
struct SyncResultReport {
    bool success = true;
    std::string vault_id;
    uint32_t pushed_segments = 0;
    uint32_t pulled_segments = 0;
    uint32_t merged_sessions = 0;
    uint32_t merged_focus_blocks = 0;
    uint32_t applied_tombstones = 0;
    uint64_t bytes_uploaded = 0;
    uint64_t bytes_downloaded = 0;
    uint64_t duration_ms = 0;
    std::string latest_hlc;
    std::optional<std::string> error;

    static records::RecordTable const& record();
};

// How synchronising a vault stands, since the program began.
struct SyncState {
    bool is_syncing = false;
    std::optional<std::string> last_error; // of the last pass; a new store begins without
    std::optional<int64_t> last_sync_time_ms;
    std::optional<std::string> last_synced_hlc;
    // Computers whose files no key of this one opens. join() does, with the passphrase chosen there.
    std::vector<std::string> unopened_devices;
    bool must_join = false; // nothing is shared until then
    bool must_sign_in = false; // the store refused the credentials
};

// When another computer was last heard from.
struct SyncPeer {
    std::string device_id;
    std::string last_seen_hlc;
    int64_t last_synced_at_ms = 0;
};

struct SyncPorts {
    // The store that a vault's settings name, asked for once a vault is first synchronised.
    std::function<Result<std::shared_ptr<SyncProvider>>(VaultId const&)> build_provider;
    // The account's token for a store, or a new one when the store refused that. Without accounts there is none.
    enum class Token { Stored, Renewed };
    std::function<Result<std::string>(records::SyncProviderKind, Token)> access_token;
};

// Serves all threads of a program. Nothing is locked while it waits for a store.
class SyncEngine {
public:
    SyncEngine(storage::Storage&, SyncPorts);
    ~SyncEngine();

    // One pass: sends what is new, takes over what the others sent. The error Busy when one runs already; Locked when
    // the vault is, or when it has no passphrase yet that lets other computers in, or when it must first join() those
    // that are there.
    Result<SyncResultReport> sync_now(VaultId const&);
    void cancel(); // the pass that runs ends at the next file
    SyncState state(VaultId const&) const;

    std::shared_ptr<SyncProvider> provider(VaultId const&); // null when the settings name none that can be built
    void forget_tokens(); // nobody is signed in any more
    void replace_provider(VaultId const&, std::shared_ptr<SyncProvider>); // a pass that runs ends with the old one

    // Becomes one memory with the computers that left their files in the store. What is here stays, and they get it.
    // Who shares a memory first chooses the passphrase: storage::put_archive_key_under_passphrase().
    Result<void> join(VaultId const&, std::string_view passphrase);

    // Shares the vault with nobody any more. What this computer left in the store stays while others are there, which
    // may not have read it yet. An error tells that it couldn't be taken away.
    Result<void> stop_sharing(VaultId const&);

private:
    struct State;
    std::unique_ptr<State> m_state;
};

// "quarantine" never leaves this computer.
bool is_quarantine_vault(std::string_view vault_id);

Result<std::vector<SyncPeer>> list_sync_peers(storage::Storage&, VaultId const&);
Result<uint64_t> count_unsent_changes(storage::Storage&, VaultId const&); // records and deletions

// A vault that was never configured has the defaults.
Result<records::SyncConfiguration> load_sync_configuration(storage::Storage&, VaultId const&);
records::SyncConfiguration load_sync_configuration_or_default(storage::Storage&, VaultId const&);
Result<bool> is_synchronised(storage::Storage&, VaultId const&); // whether anybody configured it
Result<bool> is_store_used(storage::Storage&, VaultId const&); // whether this computer has left files there
Result<records::SyncBandwidthStats> load_bandwidth_stats(storage::Storage&, VaultId const&);

} // namespace vembra::sync
