#include "daemon/active_vault.h"

#include "storage/storage.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"

namespace vembra::daemon {

ActiveVault load_vault(std::shared_ptr<storage::Storage> const& storage, VaultId const& id)
{
    records::VaultProfile const profile = storage::vault_profile_in_force(*storage, id);
    auto key = storage->keys().for_columns(id);
    std::shared_ptr<platform::SecretProtector> const protector(storage, &storage->protector());
    return {
        .id = id,
        .kind = profile.kind,
        .key = std::make_shared<storage::VaultKeyRing>(
            key ? std::optional(std::move(*key)) : std::nullopt, profile.key_generation, protector),
        .missing_key = key ? std::nullopt : std::optional(key.error()),
    };
}

} // namespace vembra::daemon
