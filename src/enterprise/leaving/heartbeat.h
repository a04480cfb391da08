#pragma once

#include "base/result.h"
#include "protocol/remote_shred.h"

#include <stop_token>
#include <vector>

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

class Device;

// Asks the organisation what has changed and does it: its policy, whether it still admits this device, and what it
// wants to be erased. Gives the receipts of what was. While it fails nothing is erased.
Result<std::vector<protocol::ShredReceipt>> run_enterprise_heartbeat(storage::Storage&, Device const&, std::stop_token);

// The same for a single order, however it came.
Result<std::optional<protocol::ShredReceipt>> follow_order(
    storage::Storage&, Device const&, protocol::RemoteShredCommand const&);

// Goes on with what an earlier run was told to erase and didn't finish. This needs nobody to be reached, unless
// something has to be saved first.
Result<std::vector<protocol::ShredReceipt>> finish_pending_order(storage::Storage&, Device const&);

} // namespace vembra::enterprise
