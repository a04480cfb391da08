#include "daemon/care/sync_provider.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/path_text.h"
#include "base/text.h"
#include "daemon/care/computer_names.h"
#include "daemon/care/former_places.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/runtime/runtime_state.h"
#include "enterprise/device/device.h"
#include "enterprise/spaces/mesh_store.h"
#include "net/public_hosts.h"
#include "platform/data_folders.h"
#include "platform/environment.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/protected_settings.h"
#include "sync/stores/folder.h"
#include "sync/stores/google_drive.h"
#include "sync/stores/one_drive.h"
#include "sync/stores/s3.h"
#include "sync/stores/webdav.h"

namespace vembra::daemon::sync {

namespace fs = std::filesystem;
using records::SyncConfiguration;
using records::SyncProviderKind;
using vembra::sync::SyncProvider;

static std::optional<std::string> unless_blank(std::optional<std::string_view> value)
{
    std::string_view const trimmed = text::trim(value.value_or(""));
    return trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
}

static fs::path default_folder(DaemonRuntimeState& daemon)
{
    return daemon.storage().database_path().parent_path() / "cloud_vault";
}

// One that can't be read counts as missing: the store then tells that it isn't ready, and the user types it again.
static WipedText secret_of(DaemonRuntimeState& daemon, VaultId const& vault, std::string_view name)
{
    auto const secret = storage::unprotect_sync_secret(daemon.storage(), vault, name);
    return WipedText(secret && *secret ? std::string(text_of((*secret)->view())) : "");
}

// A former place may still have the present one's.
static WipedText secret_of(
    DaemonRuntimeState& daemon, VaultId const& vault, std::string_view name, std::string_view suffix)
{
    WipedText secret = secret_of(daemon, vault, std::string(name) + std::string(suffix));
    return secret.text().empty() ? secret_of(daemon, vault, name) : std::move(secret);
}

// Its members meet at their organisation's control plane and nowhere else.
static Result<std::shared_ptr<SyncProvider>> team_space_store(DaemonRuntimeState& daemon, VaultId const& vault)
{
    auto const connect = [&daemon] { return daemon.device().control_plane(); };
    TRY(connect());
    return std::make_shared<enterprise::EnterpriseMeshSyncProvider>(
        daemon.storage(), std::string(vault.body()), connect);
}

Result<std::shared_ptr<SyncProvider>> build_sync_provider(
    DaemonRuntimeState& daemon, VaultId const& vault, SyncConfiguration const& configuration, std::string_view secrets)
{
    using namespace vembra::sync;
    auto const& client = daemon.sync_rounds().outside().client;
    if (vault.is_space())
        return team_space_store(daemon, vault);
    net::Endpoints const& services = daemon.sync_rounds().outside().endpoints;
    SyncProviderKind const kind = configuration.provider;
    switch (kind) {
    case SyncProviderKind::GoogleDrive:
    case SyncProviderKind::OneDrive:
        if (auto const folder = unless_blank(configuration.custom_cloud_folder))
            return std::make_shared<LocalFileSystemSyncProvider>(path_of_text(*folder), kind);
        if (kind == SyncProviderKind::OneDrive)
            return std::make_shared<OneDriveSyncProvider>(services.microsoft, std::nullopt, client);
        return std::make_shared<GoogleDriveSyncProvider>(services.google, std::nullopt, client);
    case SyncProviderKind::LocalFileSystem: {
        auto const folder = unless_blank(configuration.local_backup_dir);
        return std::make_shared<LocalFileSystemSyncProvider>(folder ? path_of_text(*folder) : default_folder(daemon));
    }
    case SyncProviderKind::S3:
        return std::make_shared<S3SyncProvider>(
            S3Site {configuration.s3_endpoint.value_or(""), configuration.s3_bucket.value_or(""),
                unless_blank(configuration.s3_region).value_or("auto"), configuration.s3_access_key_id.value_or(""),
                secret_of(daemon, vault, "s3_secret_key", secrets)},
            net::make_public_client(client));
    case SyncProviderKind::WebDav:
        return std::make_shared<WebDavSyncProvider>(
            WebDavSite {configuration.webdav_url.value_or(""), configuration.webdav_username.value_or(""),
                secret_of(daemon, vault, "webdav_password", secrets)},
            net::make_public_client(client));
    case SyncProviderKind::EnterpriseMesh:
        break;
    }
    return fail(ErrorCode::Invalid, "An organisation's control plane keeps nothing but the vaults of team spaces");
}

Result<void> save_sync_configuration(
    DaemonRuntimeState& daemon, SyncProviderKind kind, std::optional<std::string> const& location)
{
    VaultId const vault = daemon.active_vault_id();
    SyncConfiguration configuration = vembra::sync::load_sync_configuration_or_default(daemon.storage(), vault);
    auto const place = unless_blank(location);
    bool const is_cloud = kind == SyncProviderKind::GoogleDrive || kind == SyncProviderKind::OneDrive;
    configuration.provider = kind;
    configuration.custom_cloud_folder = is_cloud ? place : std::nullopt;
    if (place && kind == SyncProviderKind::LocalFileSystem)
        configuration.local_backup_dir = place;
    else if (place && kind == SyncProviderKind::WebDav)
        configuration.webdav_url = place;
    auto provider = TRY(build_sync_provider(daemon, vault, configuration));
    TRY(remember_present_place(daemon, vault, configuration));
    if (auto const saved = storage::write_sync_configuration_setting(daemon.storage(), vault, configuration); !saved)
        return fail(saved.error().prefixed("Failed to save sync config: "));
    TRY(storage::set_setting(daemon.storage(), DRIVE_ACCOUNT, "")); // the next one that is asked with
    daemon.sync_rounds().engine().replace_provider(vault, std::move(provider));
    return {};
}

Result<void> stop_sharing(DaemonRuntimeState& daemon)
{
    VaultId const vault = daemon.active_vault_id();
    auto const store = daemon.sync_rounds().engine().provider(vault);
    daemon.sync_rounds().leave_former_places(vault, Patience::None);
    auto const stopped = daemon.sync_rounds().engine().stop_sharing(vault);
    if (store && !vembra::sync::is_synchronised(daemon.storage(), vault).value_or(true))
        (void)take_away_own_name(daemon.storage(), vault, *store); // a sealed name tells nobody anything
    return stopped;
}

Result<void> save_sync_secret(DaemonRuntimeState& daemon, std::string_view name, std::string_view secret)
{
    if (!is_one_of(name, SYNC_SECRETS))
        return fail(ErrorCode::Invalid, "No store has a secret of this name");
    TRY(remember_present_secret(daemon, daemon.active_vault_id(), name));
    return storage::protect_sync_secret(daemon.storage(), daemon.active_vault_id(), name, secret);
}

Result<uint32_t> prune_stale_peers(DaemonRuntimeState& daemon)
{
    VaultId const vault = daemon.active_vault_id();
    auto const provider = daemon.sync_rounds().engine().provider(vault);
    if (!provider || !provider->is_ready())
        return 0;
    auto const heard_from = TRY(vembra::sync::list_sync_peers(daemon.storage(), vault));
    uint32_t removed = 0;
    for (std::string const& device : TRY(provider->list_devices(vault.text()))) {
        bool const is_known = device == daemon.hlc().device_id()
            || std::ranges::find(heard_from, device, &vembra::sync::SyncPeer::device_id) != heard_from.end();
        if (is_known)
            continue;
        if (auto const gone = provider->remove_device(vault.text(), device); !gone)
            log::warn("sync", "Failed to remove stale empty peer directory: {}", gone.error().message);
        else
            removed += *gone;
    }
    return removed;
}

records::RecordTable const& NativeCloudFolders::record()
{
    using F = NativeCloudFolders;
    static records::RecordTable const table("NativeCloudFolders", "",
        {
            records::field(&F::onedrive_path, "onedrive_path"),
            records::field(&F::google_drive_path, "google_drive_path"),
            records::field(&F::default_local_vault_path, "default_local_vault_path"),
        });
    return table;
}

// The first of these folders that is there.
static std::optional<fs::path> first_folder(
    std::initializer_list<char const*> variables, std::initializer_list<char const*> in_home)
{
    std::vector<fs::path> candidates;
    for (char const* variable : variables) {
        if (auto const value = unless_blank(platform::environment(variable)))
            candidates.push_back(path_of_text(*value));
    }
    if (auto const home = platform::home_folder()) {
        for (char const* name : in_home)
            candidates.push_back(*home / name);
    }
    std::error_code ignored;
    auto const found =
        std::ranges::find_if(candidates, [&](fs::path const& path) { return fs::is_directory(path, ignored); });
    return found == candidates.end() ? std::nullopt : std::optional(*found);
}

NativeCloudFolders detect_local_cloud_sync_folders(DaemonRuntimeState& daemon)
{
    NativeCloudFolders folders {.default_local_vault_path = text_of_path(default_folder(daemon))};
    if (auto const drive = first_folder({"OneDrive", "OneDriveConsumer", "OneDriveCommercial"}, {"OneDrive"}))
        folders.onedrive_path = text_of_path(*drive / "Apps" / "Vembra" / "cloud_vault");
    if (auto const drive = first_folder({"VEMBRA_GOOGLE_DRIVE_FOLDER"}, {"Google Drive", "My Drive", "GoogleDrive"}))
        folders.google_drive_path = text_of_path(*drive / "Vembra" / "cloud_vault");
    return folders;
}

} // namespace vembra::daemon::sync
