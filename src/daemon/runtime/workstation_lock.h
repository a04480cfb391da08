#pragma once

namespace vembra::daemon {

class DaemonRuntimeState;

// While nobody sits at the machine, the active vault's key isn't in this program's memory. Both tell whether they
// changed anything; a vault under a passphrase stays locked until somebody types it.
bool zeroize_vault_key_on_lock(DaemonRuntimeState&);
bool restore_vault_key_after_unlock(DaemonRuntimeState&);

} // namespace vembra::daemon
