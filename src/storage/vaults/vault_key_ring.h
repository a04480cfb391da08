#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <shared_mutex>

namespace vembra::platform {
class SecretProtector;
}

namespace vembra::storage {

// The active vault's key in the memory of a running program. While the workstation is locked it is there only in sealed
// form, and everything that needs it fails with ErrorCode::Locked.
class VaultKeyRing {
public:
    // Without a key the ring starts locked: what a made-up key would seal could never be opened again.
    VaultKeyRing(std::optional<SecretBytes> key, uint64_t generation, std::shared_ptr<platform::SecretProtector>);

    uint64_t generation() const { return m_generation; }
    bool holds_key() const;
    Result<SecretBytes> get_dek() const;
    Result<Bytes> seal(ByteView plain, ByteView associated_data) const;
    Result<Bytes> open(ByteView frame, ByteView associated_data) const;

    // Both tell whether they changed anything.
    bool lock();
    Result<bool> unlock();
    void replace(SecretBytes key);

private:
    uint64_t const m_generation; // from 1
    std::shared_ptr<platform::SecretProtector> const m_protector;
    mutable std::shared_mutex m_mutex;
    SecretBytes m_key;
    Bytes m_sealed; // the key while the workstation is locked
};

} // namespace vembra::storage
