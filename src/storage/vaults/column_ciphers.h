#pragma once

#include "storage/vaults/column_cipher.h"

#include <unordered_map>
#include <vector>

namespace vembra::storage {

class Connection;
class Storage;

// By the vaults' texts; without those whose key isn't there for now.
using ColumnCiphers = std::unordered_map<std::string, ColumnCipher>;

// One file may hold rows of several vaults.
Result<void> collect_row_vault_ids(Connection&, std::vector<VaultId>&);
// Of all vaults that have rows in the same file. No connection may be held.
Result<ColumnCiphers> ciphers_of_rows(Storage&, VaultId const&);

} // namespace vembra::storage
