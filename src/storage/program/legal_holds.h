#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// An organisation may have to keep what one of its vaults holds, for a court for one. While it does, nothing of that
// vault is erased, whoever asks for it.
namespace vembra::storage {

class Connection;

// All but the last take a connection of the system database.
Result<bool> is_legal_hold_active(Connection& system, VaultId const&);
Result<std::vector<std::string>> list_held_vaults(Connection& system);
Result<void> place_legal_hold(Connection& system, std::string_view hold_id, VaultId const&, int64_t now_unix);

// The one that an organisation's order to erase places until all is saved.
Result<void> place_shred_legal_hold(Connection& system, std::string_view command_id, VaultId const&, int64_t now_unix);
Result<void> release_shred_legal_hold(Connection& system, std::string_view command_id, VaultId const&);

// From now on this connection deletes no record of these vaults, whatever is run on it. Storage::write() sees to it, so
// that no way of erasing can forget to ask.
Result<void> forbid_erasing(Connection&, std::vector<std::string> const& held_vaults);

} // namespace vembra::storage
