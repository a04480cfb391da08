#include "storage/vaults/vault_key_ring.h"

#include <algorithm>
#include <utility>

namespace vembra::storage {

VaultKeyRing::VaultKeyRing(std::optional<SecretBytes> key, uint64_t generation)
    : m_generation(std::max<uint64_t>(generation, 1))
    , m_key(key ? std::move(*key) : SecretBytes())
{
}

bool VaultKeyRing::holds_key() const
{
    std::scoped_lock const lock(m_mutex);
    return !m_key.empty();
}

Result<SecretBytes> VaultKeyRing::get_dek() const
{
    std::scoped_lock const lock(m_mutex);
    if (m_key.empty())
        return fail(ErrorCode::Locked, "Vault DEK zeroized while workstation is locked");
    return m_key.copy();
}

bool VaultKeyRing::lock()
{
    std::scoped_lock const lock(m_mutex);
    return !std::exchange(m_key, SecretBytes()).empty();
}

} // namespace vembra::storage
