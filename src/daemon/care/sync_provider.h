#pragma once

#include "records/sync.h"
#include "sync/engine.h"

#include <memory>
#include <optional>
#include <string>

namespace vembra::daemon {
class DaemonRuntimeState;
}

// Where a vault's files lie for the user's other computers.
namespace vembra::daemon::sync {

// Passwords of stores. They lie sealed, apart from the configuration; those of a former place under longer names.
inline constexpr std::string_view SYNC_SECRETS[] = {"webdav_password", "s3_secret_key"};
inline constexpr char FORMER_SECRET[] = "_former";

// The store that a configuration names. One that lacks something is built all the same and isn't ready.
Result<std::shared_ptr<vembra::sync::SyncProvider>> build_sync_provider(
    DaemonRuntimeState&, VaultId const&, records::SyncConfiguration const&, std::string_view secrets = "");

// From now on the active vault's files lie there. `location` is a folder, or the address of a server; without it the
// one that was used before holds, or for the two clouds their own interface.
// Whose drive the computers meet in, where that is a person's own: an account's identifier.
inline constexpr std::string_view DRIVE_ACCOUNT = "sync_drive_account_id";

Result<void> save_sync_configuration(
    DaemonRuntimeState&, records::SyncProviderKind, std::optional<std::string> const& location);

// The active vault is kept on this computer only, as before.
Result<void> stop_sharing(DaemonRuntimeState&);

Result<void> save_sync_secret(DaemonRuntimeState&, std::string_view name, std::string_view secret);

// Takes away what computers have left in a shared folder that never sent anything for an hour. Gives how many.
Result<uint32_t> prune_stale_peers(DaemonRuntimeState&);

// Folders that the client of a cloud keeps in step already, as far as this machine has one.
struct NativeCloudFolders {
    std::optional<std::string> onedrive_path;
    std::optional<std::string> google_drive_path;
    std::string default_local_vault_path;

    static records::RecordTable const& record();
};
NativeCloudFolders detect_local_cloud_sync_folders(DaemonRuntimeState&);

} // namespace vembra::daemon::sync
