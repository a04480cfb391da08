#pragma once

#include "base/result.h"
#include "records/vault_id.h"

namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

// Gets the key of a vault that lies under a passphrase from the desktop program, which has it while the user has the
// vault open there. The store then holds it until this program ends. A vault that needs no passphrase, or whose key is
// there already, asks nobody.
Result<void> fetch_vault_key(storage::Storage&, VaultId const&);

} // namespace vembra::daemon
