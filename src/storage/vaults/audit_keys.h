#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "storage/databases/database.h"

#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

namespace vembra::storage {

class VaultKeys;

// The keys that the vaults' audit chains are hashed with. Each is made at the vault's first event and never replaced:
// without it nobody could tell an untouched chain from a forged one.
class AuditKeys {
public:
    AuditKeys(std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector>, VaultKeys&);

    // No database may be held while this is asked.
    Result<SecretBytes> of(VaultId const&);
    // Earlier versions sealed some of them with a vault's key. After this no vault's key is needed for any.
    Result<void> free_from_vault_keys();

private:
    Result<std::optional<std::string>> stored(VaultId const&) const;
    Result<std::string> stored_form(VaultId const&, SecretBytes const& key) const;
    Result<std::string> make(VaultId const&);
    Result<SecretBytes> open(VaultId const&, std::string_view stored);
    Result<SecretBytes> open_under_vault_key(VaultId const&, std::string_view digits);

    std::shared_ptr<Database> m_system;
    std::shared_ptr<platform::SecretProtector> m_protector;
    VaultKeys& m_vault_keys;
    std::mutex m_mutex;
    std::unordered_map<VaultId, SecretBytes> m_keys;
};

} // namespace vembra::storage
