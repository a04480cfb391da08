#pragma once

#include "base/secret_bytes.h"
#include "storage/vaults/column_ciphers.h"

// Earlier versions wrote texts in the clear and chained their audit logs with a hash that anybody can compute.
namespace vembra::storage {

using AuditMacKeyMap = std::unordered_map<std::string, SecretBytes>; // by the vaults' texts

// Seals what isn't, fills the columns by which sealed texts are found, and gives chains that were whole their keyed
// hashes. Rows of a vault without a cipher stay for another time. In its caller's transaction.
Result<void> migrate_v12_encryption_and_audit(Connection&, ColumnCiphers const&, AuditMacKeyMap const&);

// The same for every vault that may hold such rows: a file is looked through until nothing in it waits for a key.
Result<void> seal_rows_of_earlier_versions(Storage&);

} // namespace vembra::storage
