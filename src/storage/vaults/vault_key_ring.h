#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <cstdint>
#include <mutex>
#include <optional>

namespace vembra::storage {

// The active vault's key, for the work that began with it. Once the screen was locked or the vault erased it is gone,
// and everything that needs it fails with ErrorCode::Locked.
class VaultKeyRing {
public:
    // Without a key the ring starts locked: what a made-up key would seal could never be opened again.
    VaultKeyRing(std::optional<SecretBytes> key, uint64_t generation);

    uint64_t generation() const { return m_generation; }
    bool holds_key() const;
    Result<SecretBytes> get_dek() const;
    bool lock(); // whether it held the key until now

private:
    uint64_t const m_generation; // from 1
    mutable std::mutex m_mutex;
    SecretBytes m_key;
};

} // namespace vembra::storage
