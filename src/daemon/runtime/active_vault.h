#pragma once

#include "records/record.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"
#include "storage/vaults/vault_key_ring.h"

#include <memory>
#include <optional>

namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

// The vault that the user works in, as it was at one moment. Work on a vault takes this once and keeps to it, because
// switching, unlocking and locking replace it as a whole.
struct ActiveVault {
    VaultId id;
    records::VaultKind kind = records::VaultKind::Personal;
    // Without a key the ring is empty: what a made-up key would seal could never be opened again.
    std::shared_ptr<storage::VaultKeyRing> key;
    std::optional<Error> missing_key; // why there is none

    uint64_t generation() const { return key->generation(); }
    bool locked() const { return missing_key && missing_key->code == ErrorCode::Locked; } // the user can unlock it
};

ActiveVault load_vault(storage::Storage&, VaultId const&);

// What the window shows of it.
struct VaultState {
    std::string active_vault_id;
    bool is_key_wrapped = false; // only the user's passphrase opens it
    bool is_vault_locked = false; // until it does

    static records::RecordTable const& record();
};
Result<VaultState> vault_state(storage::Storage&, ActiveVault const&);

} // namespace vembra::daemon
