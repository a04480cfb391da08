#include "daemon/care/sync_status.h"

#include "base/lists.h"
#include "daemon/care/computer_names.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/device_name.h"
#include "records/record.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/archive_keys.h"

#include <algorithm>
#include <tuple>

namespace vembra::daemon::sync {

using records::field;
using vembra::sync::SyncPeer;

records::RecordTable const& SyncPeerDevice::record()
{
    using D = SyncPeerDevice;
    static records::RecordTable const table("SyncPeerDevice", "",
        {
            field(&D::device_id, "device_id"),
            field(&D::device_name, "device_name"),
            field(&D::last_seen_hlc, "last_seen_hlc"),
            field(&D::last_synced_at_ms, "last_synced_at_ms"),
            field(&D::segments_synced, "segments_synced"),
            field(&D::is_current_device, "is_current_device"),
            field(&D::keeps_other_memory, "keeps_other_memory"),
        });
    return table;
}

records::EnumTexts const& texts_of(NeededPassphrase)
{
    static records::EnumTexts const texts {.names = {"none", "new", "ofOtherComputers"}};
    return texts;
}

records::RecordTable const& SyncStatusSnapshot::record()
{
    using S = SyncStatusSnapshot;
    static records::RecordTable const table("SyncStatusSnapshot", "",
        {
            field(&S::active_vault_id, "active_vault_id"),
            field(&S::device_id, "device_id"),
            field(&S::device_name, "device_name"),
            field(&S::is_syncing, "is_syncing"),
            field(&S::config, "config"),
            field(&S::stats, "stats"),
            field(&S::peer_devices, "peer_devices"),
            field(&S::last_synced_hlc, "last_synced_hlc"),
            field(&S::last_sync_time_ms, "last_sync_time_ms"),
            field(&S::last_sync_error, "last_sync_error"),
            field(&S::pending_oplog_count, "pending_oplog_count"),
            field(&S::pending_tombstones_count, "pending_tombstones_count"),
            field(&S::state, "state"),
            field(&S::error, "error"),
            field(&S::last_synced, "last_synced"),
            field(&S::is_configured, "is_configured"),
            field(&S::needed_passphrase, "needed_passphrase"),
        });
    return table;
}

records::RecordTable const& SyncAuthExpiredPayload::record()
{
    using P = SyncAuthExpiredPayload;
    static records::RecordTable const table("SyncAuthExpiredPayload", "",
        {
            field(&P::provider, "provider"),
            field(&P::message, "message"),
        });
    return table;
}

SyncAuthExpiredPayload expired_sign_in(records::SyncProviderKind kind)
{
    auto const& spellings = records::texts_of(kind).spellings; // the first of each kind is its name
    std::string const name(std::ranges::find(spellings, int(kind), &records::EnumTexts::Spelling::value)->text);
    return {name, name + " connection expired. Click to re-authenticate."};
}

std::vector<StoredDevice> list_stored_devices(DaemonRuntimeState& daemon, VaultId const& vault)
{
    std::vector<StoredDevice> devices;
    auto provider = daemon.sync_rounds().engine().provider(vault);
    if (auto remembering = provider ? provider->for_one_pass() : nullptr)
        provider = std::move(remembering);
    auto const listed = provider && provider->is_ready() ? provider->list_devices(vault.text())
                                                         : Result<std::vector<std::string>>(std::vector<std::string>());
    for (std::string const& device : listed.value_or(std::vector<std::string>())) {
        auto const segments = provider->list_segments(vault.text(), device);
        bool const is_own = device == daemon.hlc().device_id();
        devices.push_back(
            {device, is_own ? platform::device_name() : computer_name(daemon.storage(), vault, device, *provider),
                segments ? segments->size() : 0});
    }
    return devices;
}

static std::vector<SyncPeerDevice> peers_of(
    DaemonRuntimeState& daemon, VaultId const& vault, std::vector<StoredDevice> const& stored)
{
    auto const heard_from = vembra::sync::list_sync_peers(daemon.storage(), vault).value_or(std::vector<SyncPeer>());
    auto const unopened = daemon.sync_rounds().engine().state(vault).unopened_devices;
    std::vector<SyncPeerDevice> peers;
    for (auto const& [device_id, name, segments] : stored) {
        SyncPeerDevice peer {.device_id = device_id, .device_name = name, .segments_synced = segments};
        if (auto const known = std::ranges::find(heard_from, device_id, &SyncPeer::device_id);
            known != heard_from.end()) {
            peer.last_seen_hlc = known->last_seen_hlc;
            peer.last_synced_at_ms = known->last_synced_at_ms;
        }
        peer.is_current_device = device_id == daemon.hlc().device_id();
        peer.keeps_other_memory = is_one_of(device_id, unopened);
        // One that left its name, but had nothing to tell yet, shares the vault, too.
        if (peer.is_current_device || peer.keeps_other_memory || name || segments > 0 || peer.last_synced_at_ms > 0
            || peer.last_seen_hlc != "never")
            peers.push_back(std::move(peer));
    }
    std::ranges::stable_sort(peers, {}, [](SyncPeerDevice const& peer) {
        return std::tuple(!peer.is_current_device, -peer.last_synced_at_ms, std::string_view(peer.device_id));
    });
    return peers;
}

static NeededPassphrase needed_passphrase(
    DaemonRuntimeState& daemon, VaultId const& vault, vembra::sync::SyncState const& state)
{
    if (vault.is_space()) // its members have got its key from their organisation
        return NeededPassphrase::None;
    if (state.must_join)
        return NeededPassphrase::OfOtherComputers;
    auto const sealed = storage::sealed_archive_key(daemon.storage(), vault);
    return sealed && !*sealed ? NeededPassphrase::New : NeededPassphrase::None;
}

SyncStatusSnapshot build_sync_status_snapshot(
    DaemonRuntimeState& daemon, VaultId const& vault, std::vector<StoredDevice> const& stored)
{
    storage::Storage& storage = daemon.storage();
    vembra::sync::SyncState const state = daemon.sync_rounds().engine().state(vault);
    bool const is_configured = vembra::sync::is_synchronised(storage, vault).value_or(false);
    auto const pending =
        storage.read(vault, [&](storage::Connection& db) { return storage::sync::pending_sync_counts(db, vault); });
    // Before anybody shares it, all of it would count, which takes a while in a large one.
    auto const unsent = is_configured ? vembra::sync::count_unsent_changes(storage, vault) : Result<uint64_t>(0);
    SyncStatusSnapshot status {
        .active_vault_id = vault.text(),
        .device_id = daemon.hlc().device_id(),
        .device_name = platform::device_name(),
        .is_syncing = state.is_syncing,
        .config = vembra::sync::load_sync_configuration_or_default(storage, vault),
        .stats = vembra::sync::load_bandwidth_stats(storage, vault).value_or(records::SyncBandwidthStats()),
        .peer_devices = peers_of(daemon, vault, stored),
        .last_synced_hlc = state.last_synced_hlc,
        .last_sync_time_ms = state.last_sync_time_ms,
        .last_sync_error = state.last_error,
        .pending_oplog_count = unsent.value_or(0),
        .pending_tombstones_count = pending ? pending->tombstones : 0,
        .state = state.is_syncing ? "syncing"
            : state.last_error    ? "offline"
                                  : "idle",
        .error = state.last_error,
        .last_synced = state.last_sync_time_ms,
        .is_configured = is_configured,
    };
    if (status.is_configured)
        status.needed_passphrase = needed_passphrase(daemon, vault, state);
    return status;
}

} // namespace vembra::daemon::sync
