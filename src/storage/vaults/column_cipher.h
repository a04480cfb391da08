#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"

#include <string>
#include <string_view>

namespace vembra::storage {

// Seals single column values under a vault's key, bound to the vault and the row. It is made once for a read or a
// write (Storage gives it), so that a thousand rows cost one look at the key.
class ColumnCipher {
public:
    ColumnCipher(VaultId vault, SecretBytes key);

    Result<std::string> seal(std::string_view row_id, std::string_view plain) const; // "enc:v1:" and hexadecimal
    Result<std::string> open(std::string_view row_id, std::string_view stored) const;

    static bool is_sealed(std::string_view stored); // by its look

    // For finding a row by a text that is stored sealed: equal for texts that differ only in ASCII case and in white
    // space around them. `label` is one of crypto::labels::LOOKUP_*.
    std::string lookup_hmac(std::string_view label, std::string_view text) const;

    VaultId const& vault() const { return m_vault; }
    SecretBytes const& key() const { return m_key; }

private:
    VaultId m_vault;
    SecretBytes m_key;
};

} // namespace vembra::storage
