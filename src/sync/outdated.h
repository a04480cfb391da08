#pragma once

#include "base/result.h"
#include "records/segment_payload.h"
#include "records/vault_id.h"

namespace vembra::storage {
class Storage;
}

namespace vembra::sync {

// Takes out of what this computer once told the others what was deleted or replaced since. Gives whether there was any.
Result<bool> leave_out_outdated(storage::Storage&, VaultId const&, records::VbzPayload&);

} // namespace vembra::sync
