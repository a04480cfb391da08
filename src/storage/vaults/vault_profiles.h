#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"

#include <optional>
#include <vector>

namespace vembra::storage {

class Storage;

Result<records::VaultProfile> get_vault_profile(Storage&, VaultId const&); // the error NoRow when there is none
// For whoever must act on it now. A vault without a profile is an ordinary one; a profile that can't be read may forbid
// anything, so it forbids all.
records::VaultProfile vault_profile_in_force(Storage&, VaultId const&);
Result<std::vector<records::VaultProfile>> list_vault_profiles(Storage&); // oldest first

// Makes a vault with its key, its database and the first entry of its audit log, or changes how an existing one is
// kept. That keeps its key and the generation of the key, so that what it holds stays readable. `key` is for a new
// vault that other devices have as well; without it the key is random, or the one that the organisation lends.
Result<void> upsert_vault_profile(
    Storage&, records::VaultProfile const&, std::optional<SecretBytes> key = std::nullopt);

} // namespace vembra::storage
