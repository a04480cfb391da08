#pragma once

#include "base/result.h"
#include "platform/file_watch.h"
#include "platform/process_watch.h"
#include "records/vault_id.h"

#include <optional>

namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

class DaemonRuntimeState;

// Gets the key of a vault that lies under a passphrase from the desktop program, which has it while the user has the
// vault open there. The store then holds it until the desktop program calls it back. A vault that needs no passphrase,
// or whose key is there already, asks nobody.
Result<void> fetch_vault_key(storage::Storage&, VaultId const&);

// As long as it lives, this program lets go of a key under a passphrase when the user locks the memory or puts it under
// a passphrase, and when the desktop program ends, however it does. It then has to ask for it again.
class LentKeys {
public:
    explicit LentKeys(DaemonRuntimeState&);

private:
    void follow_lender();
    void let_go();

    DaemonRuntimeState& m_daemon;
    std::optional<platform::ProcessWatch> m_lender;
    platform::FileWatch m_locks;
};

} // namespace vembra::daemon
