#include "storage/vaults/vault_key_ring.h"

#include "crypto/aead.h"
#include "platform/secret_protector.h"

#include <algorithm>
#include <mutex>

namespace vembra::storage {

VaultKeyRing::VaultKeyRing(
    std::optional<SecretBytes> key, uint64_t generation, std::shared_ptr<platform::SecretProtector> protector)
    : m_generation(std::max<uint64_t>(generation, 1))
    , m_protector(std::move(protector))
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
    if (m_key.empty())
        return false;
    // A key that can't be sealed goes all the same; the user then unlocks the vault again.
    m_sealed = m_protector->protect(m_key.view()).value_or(Bytes());
    m_key = SecretBytes();
    return true;
}

Result<bool> VaultKeyRing::unlock()
{
    std::unique_lock const lock(m_mutex);
    if (!m_key.empty())
        return false;
    if (m_sealed.empty())
        return locked();
    m_key = TRY(m_protector->unprotect(m_sealed));
    m_sealed.clear();
    return true;
}

void VaultKeyRing::replace(SecretBytes key)
{
    std::unique_lock const lock(m_mutex);
    m_key = std::move(key);
    m_sealed.clear();
}

} // namespace vembra::storage
