#pragma once

#include "storage/vaults/column_ciphers.h"

namespace vembra::storage {

class Connection;
class Storage;

namespace sync {

// What the log of changes holds of a record: its JSON, sealed with the vault's key and bound to nothing else.
Result<Bytes> seal_oplog_payload(ColumnCipher const&, std::string_view json);

// Earlier versions logged changes in clear. Each gets the sealed form of the record as it is now, or goes when the
// record has gone. A vault whose key isn't there is the error Locked.
Result<void> normalize_oplog_payloads(Connection&, ColumnCiphers const&);

Result<void> seal_logged_changes_of_earlier_versions(Storage&);

} // namespace sync
} // namespace vembra::storage
