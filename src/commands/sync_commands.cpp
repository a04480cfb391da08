#include "commands/sync_commands.h"

#include "base/secret_bytes.h"
#include "commands/registry.h"
#include "daemon/care/sync_provider.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/archive_keys.h"

namespace vembra::commands {

using daemon::SyncRounds;
using daemon::sync::NativeCloudFolders;
using daemon::sync::NeededPassphrase;
using daemon::sync::SyncStatusSnapshot;

namespace {

// The store is asked which computers there are, unless the caller can't wait for that.
Result<SyncStatusSnapshot> get_sync_status(Context const& context, std::optional<bool> asks_store)
{
    return context.daemon.sync_rounds().status(
        asks_store.value_or(true) ? SyncRounds::Devices::Asked : SyncRounds::Devices::Known);
}

SyncStatusSnapshot tell_of_new_status(Context const& context)
{
    SyncStatusSnapshot status = context.daemon.sync_rounds().status(SyncRounds::Devices::Asked);
    context.emit("sync-status-changed", status);
    return status;
}

Result<vembra::sync::SyncResultReport> trigger_sync_now(Context const& context)
{
    return context.daemon.sync_rounds().run_now(context.events);
}

Result<SyncStatusSnapshot> configure_sync_settings(Context const& context, records::SyncConfiguration config)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    TRY(daemon::sync::remember_present_place(daemon, daemon.active_vault_id(), config));
    if (auto const saved =
            storage::write_sync_configuration_setting(daemon.storage(), daemon.active_vault_id(), config);
        !saved)
        return fail(saved.error().prefixed("Failed to save sync config: "));
    return tell_of_new_status(context);
}

Result<SyncStatusSnapshot> switch_sync_provider(
    Context const& context, records::SyncProviderKind provider, std::optional<std::string> remote_path)
{
    TRY(daemon::sync::save_sync_configuration(context.daemon, provider, remote_path));
    return tell_of_new_status(context);
}

Result<SyncStatusSnapshot> stop_sharing(Context const& context)
{
    auto const stopped = daemon::sync::stop_sharing(context.daemon);
    SyncStatusSnapshot status = tell_of_new_status(context);
    TRY(stopped);
    return status;
}

Result<uint32_t> prune_stale_sync_devices(Context const& context)
{
    uint32_t const removed = TRY(daemon::sync::prune_stale_peers(context.daemon));
    tell_of_new_status(context);
    return removed;
}

Result<records::SyncBandwidthStats> get_sync_bandwidth_stats(Context const& context)
{
    return vembra::sync::load_bandwidth_stats(context.daemon.storage(), context.daemon.active_vault_id());
}

Result<NativeCloudFolders> detect_local_cloud_sync_folders(Context const& context)
{
    return daemon::sync::detect_local_cloud_sync_folders(context.daemon);
}

Result<void> save_sync_secret(Context const& context, std::string name, std::string typed)
{
    WipedText const secret(std::move(typed));
    return daemon::sync::save_sync_secret(context.daemon, name, secret.text());
}

// The one that was chosen on other computers, which joins their memory and this one; or else a new one, which they will
// ask for. Who shares the memory already may choose another, whoever else has left something there.
Result<void> set_sync_passphrase(Context const& context, std::string typed, std::optional<bool> joins)
{
    WipedText const passphrase(std::move(typed));
    daemon::DaemonRuntimeState& daemon = context.daemon;
    VaultId const vault = TRY(daemon.open_vault()).id;
    vembra::sync::SyncEngine& engine = daemon.sync_rounds().engine();
    vembra::sync::SyncState const state = engine.state(vault);
    if (joins.value_or(!state.unopened_devices.empty())) {
        auto const joined = engine.join(vault, passphrase.text());
        if (joined || joins || state.must_join)
            return joined;
    }
    return storage::put_archive_key_under_passphrase(daemon.storage(), vault, passphrase.text());
}

} // namespace

void add_sync_commands(CommandRegistry& commands)
{
    commands.add("get_sync_status", "Sync status", {"asksStore"}, get_sync_status);
    commands.add("trigger_sync_now", "Trigger sync", {}, trigger_sync_now);
    commands.add("configure_sync_settings", "Configure sync", {"config"}, configure_sync_settings);
    commands.add("switch_sync_provider", "Switch sync provider", {"provider", "remotePath"}, switch_sync_provider);
    commands.add("stop_sharing", "Stop sharing", {}, stop_sharing);
    commands.add("prune_stale_sync_devices", "Prune stale devices", {}, prune_stale_sync_devices);
    commands.add("get_sync_bandwidth_stats", "Sync bandwidth", {}, get_sync_bandwidth_stats);
    commands.add("detect_local_cloud_sync_folders", "Detect cloud folders", {}, detect_local_cloud_sync_folders);
    commands.add("save_sync_secret", "Sync secret", {"name", "secret"}, save_sync_secret);
    commands.add("set_sync_passphrase", "Sync passphrase", {"passphrase", "joins"}, set_sync_passphrase);
}

} // namespace vembra::commands
