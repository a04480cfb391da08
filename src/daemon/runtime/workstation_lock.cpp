#include "daemon/runtime/workstation_lock.h"

#include "base/log.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/messages.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_keys.h"

namespace vembra::daemon {

using storage::note_audit_event;

bool zeroize_vault_key_on_lock(DaemonRuntimeState& daemon)
{
    daemon.activity().flush(); // what it still has to write may need the key
    bool const was_open = daemon.active_vault().key->lock();
    daemon.lock_left_vaults();
    if (was_open) {
        note_audit_event(daemon.storage(), daemon.active_vault_id(), "WORKSTATION_LOCK_KEY_ZEROIZED",
            "OS workstation locked: zeroized 256-bit vault DEK from process RAM");
        // What a passphrase had opened must be out of sight before anybody is back.
        if (auto const state = vault_state(daemon.storage(), daemon.active_vault()))
            daemon.events().emit("vault-state-changed", records::serialize(*state));
    }
    bool const had_keys = daemon.storage().keys().forget_all(); // work that goes on brings them back
    if (was_open || had_keys)
        call_keys_back(daemon.storage().database_path());
    return was_open;
}

bool restore_vault_key_after_unlock(DaemonRuntimeState& daemon)
{
    ActiveVault const known = daemon.active_vault();
    if (known.key->holds_key())
        return false;
    auto const restored = daemon.load_vault_again();
    bool const was_open = !known.missing_key; // until the workstation was locked
    if (was_open && restored)
        note_audit_event(daemon.storage(), known.id, "WORKSTATION_UNLOCK_KEY_RESTORED",
            "OS workstation unlocked: re-hydrated 256-bit vault DEK");
    else if (was_open)
        log::info("daemon_state", "The vault stays locked: {}", restored.error().message);
    return restored.has_value();
}

} // namespace vembra::daemon
