#include "daemon/workstation_lock.h"

#include "base/log.h"
#include "daemon/activity/tracker.h"
#include "daemon/runtime_state.h"
#include "storage/program/audit_log.h"

namespace vembra::daemon {

static constexpr std::string_view TARGET = "daemon_state";

static void record(DaemonRuntimeState& daemon, std::string_view event, std::string_view summary)
{
    auto const recorded =
        storage::compliance::append_audit_event(daemon.storage(), daemon.active_vault_id(), event, summary);
    if (!recorded)
        log::warn(TARGET, "Failed to record {} audit log: {}", event, recorded.error().message);
}

bool zeroize_vault_key_on_lock(DaemonRuntimeState& daemon)
{
    daemon.activity().flush(); // what it still has to write may need the key
    if (!daemon.active_vault().key->lock())
        return false;
    record(
        daemon, "WORKSTATION_LOCK_KEY_ZEROIZED", "OS workstation locked: zeroized 256-bit vault DEK from process RAM");
    return true;
}

bool restore_vault_key_after_unlock(DaemonRuntimeState& daemon)
{
    auto const restored = daemon.active_vault().key->unlock();
    if (!restored) {
        log::warn(TARGET, "The vault stays locked: {}", restored.error().message);
        return false;
    }
    if (*restored)
        record(daemon, "WORKSTATION_UNLOCK_KEY_RESTORED", "OS workstation unlocked: re-hydrated 256-bit vault DEK");
    return *restored;
}

} // namespace vembra::daemon
