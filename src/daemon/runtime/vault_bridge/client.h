#pragma once

#include "base/result.h"
#include "platform/file_watch.h"
#include "records/vault_id.h"

namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

class DaemonRuntimeState;

// Gets the key of a vault that lies under a passphrase from the desktop program, which has it while the user has the
// vault open there. The store then holds it until the desktop program calls it back. A vault that needs no passphrase,
// or whose key is there already, asks nobody.
Result<void> fetch_vault_key(storage::Storage&, VaultId const&);

// As long as it lives, this program lets go of a key under a passphrase when the user locks the memory, puts it under a
// passphrase or ends the desktop program. It then has to ask for it again.
platform::FileWatch follow_locks(DaemonRuntimeState&);

} // namespace vembra::daemon
