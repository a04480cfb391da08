#include "storage/vaults/vault_key_ring.h"

#include "crypto/aead.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace vembra::storage {

VaultKeyRing::VaultKeyRing(std::optional<SecretBytes> key, uint64_t generation)
    : m_generation(std::max<uint64_t>(generation, 1))
    , m_key(key ? std::move(*key) : SecretBytes())
{
}

static Failure locked()
{
    return fail(ErrorCode::Locked, "Vault DEK zeroized while workstation is locked");
}

bool VaultKeyRing::holds_key() const
{
    std::shared_lock const lock(m_mutex);
    return !m_key.empty();
}

Result<SecretBytes> VaultKeyRing::get_dek() const
{
    std::shared_lock const lock(m_mutex);
    if (m_key.empty())
        return locked();
    return m_key.copy();
}

Result<Bytes> VaultKeyRing::seal(ByteView plain, ByteView associated_data) const
{
    std::shared_lock const lock(m_mutex);
    if (m_key.empty())
        return locked();
    return crypto::aead_seal_with_aad(m_key.view(), plain, associated_data);
}

Result<Bytes> VaultKeyRing::open(ByteView frame, ByteView associated_data) const
{
    std::shared_lock const lock(m_mutex);
    if (m_key.empty())
        return locked();
    return crypto::decrypt_aead_frame(m_key.view(), frame, associated_data);
}

bool VaultKeyRing::lock()
{
    std::unique_lock const lock(m_mutex);
    return !std::exchange(m_key, SecretBytes()).empty();
}

} // namespace vembra::storage
