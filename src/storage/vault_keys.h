#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "storage/database.h"

#include <memory>
#include <mutex>
#include <unordered_map>

namespace vembra::storage {

// The one place that answers "the key of this vault". It reads the system database, so no vault's connection may be
// held while it is asked.
class VaultKeys {
public:
    VaultKeys(std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector>);

    Result<SecretBytes> of(VaultId const&); // the error NoRow when the vault has no profile
    Result<SecretBytes> of_or_new(VaultId const&); // makes and stores the key of a new isolated vault
    Result<SecretBytes> for_columns(VaultId const&); // older identifiers share the key of "personal"

    // What an unlock or an organisation's lease has brought stays in memory only, until it is forgotten.
    void remember(VaultId const&, SecretBytes key);
    std::optional<SecretBytes> held(VaultId const&) const;
    void forget(VaultId const&);
    void forget_all();

private:
    std::shared_ptr<Database> m_system;
    std::shared_ptr<platform::SecretProtector> m_protector;
    mutable std::mutex m_mutex;
    std::unordered_map<VaultId, SecretBytes> m_keys;
};

} // namespace vembra::storage
