#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <cstdint>
#include <optional>
#include <shared_mutex>

namespace vembra::storage {

// The active vault's key in the memory of a running program. Once the workstation was locked it is gone from there, and
// everything that needs it fails with ErrorCode::Locked.
class VaultKeyRing {
public:
    // Without a key the ring starts locked: what a made-up key would seal could never be opened again.
    VaultKeyRing(std::optional<SecretBytes> key, uint64_t generation);

    uint64_t generation() const { return m_generation; }
    bool holds_key() const;
    Result<SecretBytes> get_dek() const;
    Result<Bytes> seal(ByteView plain, ByteView associated_data) const;
    Result<Bytes> open(ByteView frame, ByteView associated_data) const;

    bool lock(); // whether it held the key until now

private:
    uint64_t const m_generation; // from 1
    mutable std::shared_mutex m_mutex;
    SecretBytes m_key;
};

} // namespace vembra::storage
