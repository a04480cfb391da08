#include "daemon/runtime/session_state.h"

#include "daemon/capture/tracker.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/messages.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::daemon {

records::RecordTable const& AuthSessionState::record()
{
    using S = AuthSessionState;
    using records::field;
    static records::RecordTable const table("AuthSessionState", "",
        {
            field(&S::is_authenticated, "is_authenticated"),
            field(&S::current_account, "current_account"),
            field(&S::active_vault_id, "active_vault_id"),
            field(&S::active_vault_kind, "active_vault_kind"),
            field(&S::available_vaults, "available_vaults"),
            field(&S::active_org_manifest, "active_org_manifest"),
            field(&S::is_key_wrapped, "is_key_wrapped"),
            field(&S::hardware_keychain_available, "hardware_keychain_available"),
            field(&S::is_vault_locked, "is_vault_locked"),
        });
    return table;
}

Result<AuthSessionState> auth_session_state(DaemonRuntimeState& daemon)
{
    storage::Storage& storage = daemon.storage();
    ActiveVault const vault = daemon.active_vault();
    auto account = auth::manager::load_active_auth_account(storage);
    if (!account)
        return fail(account.error().prefixed("Failed to read active auth account: "));
    auto profiles = storage::list_vault_profiles(storage);
    if (!profiles)
        return fail(profiles.error().prefixed("Failed to list vault profiles: "));
    auto const lock = vault_state(storage, vault);
    if (!lock)
        return fail(lock.error().prefixed("Failed to query wrapped vault key: "));
    std::vector<storage::OrgPolicyManifest> manifests = TRY(storage.read_system(storage::list_org_policy_manifests));
    return AuthSessionState {
        .is_authenticated = account->has_value(),
        .current_account = std::move(*account),
        .active_vault_id = vault.id.text(),
        .active_vault_kind = vault.kind,
        .available_vaults = std::move(*profiles),
        .active_org_manifest = manifests.empty() ? std::nullopt : std::optional(std::move(manifests.front())),
        .is_key_wrapped = lock->is_key_wrapped,
        .is_vault_locked = lock->is_vault_locked,
    };
}

Result<void> sign_out(DaemonRuntimeState& daemon)
{
    storage::Storage& storage = daemon.storage();
    daemon.accounts().stop_waiting_for_browser();
    daemon.activity().flush(); // what it still has to write may need a key
    daemon.active_vault().key->lock();
    daemon.lock_left_vaults();
    storage.keys().forget_all();
    call_keys_back(storage.database_path());
    auto const user = auth::manager::clear_persisted_session(storage);
    if (!user) {
        (void)daemon.load_vault_again(); // the user works on, but for what a passphrase had opened
        return fail(user.error());
    }
    daemon.sync_rounds().engine().forget_tokens();
    daemon.switch_vault(VaultId::personal());
    storage::note_audit_event(storage, VaultId::personal(), "AUTH_LOGOUT",
        fmt::format(
            "User '{}' logged out; session cleared from SQLite and reset to default Personal Peravinth Vault", *user));
    return {};
}

} // namespace vembra::daemon
