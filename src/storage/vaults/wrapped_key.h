#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"

#include <string>
#include <string_view>

// A vault's key under a passphrase, as it is stored and as it lies beside archives. It opens for its own vault only.
namespace vembra::storage {

inline constexpr size_t VAULT_KEY_SIZE = 32;

Result<records::KeyWrappingResult> wrap_key(VaultId const&, SecretBytes const& key, std::string_view passphrase);
Result<SecretBytes> unwrap_key(VaultId const&, records::KeyWrappingResult const&, std::string_view passphrase);

// Tells two keys apart where they lie under a passphrase. It tells nothing of the key.
std::string check_of_key(SecretBytes const&);

} // namespace vembra::storage
