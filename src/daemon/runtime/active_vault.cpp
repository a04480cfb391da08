#include "daemon/runtime/active_vault.h"

#include "storage/storage.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"

namespace vembra::daemon {

ActiveVault load_vault(storage::Storage& storage, VaultId const& id)
{
    records::VaultProfile const profile = storage::vault_profile_in_force(storage, id);
    auto const cipher = storage.cipher(id);
    return {
        .id = id,
        .kind = profile.kind,
        .key = std::make_shared<storage::VaultKeyRing>(
            cipher ? std::optional(cipher->key().copy()) : std::nullopt, profile.key_generation),
        .missing_key = cipher ? std::nullopt : std::optional(cipher.error()),
    };
}

records::RecordTable const& VaultState::record()
{
    using V = VaultState;
    static records::RecordTable const table("VaultState", "",
        {
            records::field(&V::active_vault_id, "active_vault_id"),
            records::field(&V::is_key_wrapped, "is_key_wrapped"),
            records::field(&V::is_vault_locked, "is_vault_locked"),
        });
    return table;
}

Result<VaultState> vault_state(storage::Storage& storage, ActiveVault const& vault)
{
    bool const is_wrapped = TRY(storage.keys().needs_passphrase(vault.id));
    return VaultState {vault.id.text(), is_wrapped, is_wrapped && !vault.key->holds_key()};
}

} // namespace vembra::daemon
