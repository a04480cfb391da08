#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <cstdint>
#include <string>

namespace vembra::protocol {
struct RemoteShredCommand;
}
namespace vembra::storage {
class Storage;
}

// What an organisation must keep for a court is saved before it is erased here: everything of its vaults on this device
// that its members wrote, in one archive under the key of the organisation's vault. docs/legal-hold-archive.md tells
// how the organisation opens it.
namespace vembra::enterprise {

struct WormEscrowArchive {
    Bytes bytes;
    std::string blake3_hex; // of the text in it
    uint64_t unsynced_ops_count = 0; // that are nowhere else
};

// Reads the vaults beside the lock that the order has put on them. Anything that can't be read is an error, or what is
// saved would only look complete; but a team's vault whose key has run out is listed in the archive as missing.
Result<WormEscrowArchive> export_vault_archive(storage::Storage&, protocol::RemoteShredCommand const&);

} // namespace vembra::enterprise
