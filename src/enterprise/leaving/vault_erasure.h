#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <string>
#include <vector>

namespace vembra::storage {
class Storage;
}

// The files of an organisation's or a team's vault, as something that has to be gone.
namespace vembra::enterprise {

// Those that there are now, relative to the folder of all vaults. A folder that can't be read is an error.
Result<std::vector<std::string>> list_vault_files(storage::Storage&, VaultId const&);

// Different identifiers may lead to one file: a long one, or one with unusual characters, is cut and numbered there.
bool share_files(VaultId const&, VaultId const&);

// Success means that none is left.
Result<void> erase_vault_files(storage::Storage&, VaultId const&);

} // namespace vembra::enterprise
