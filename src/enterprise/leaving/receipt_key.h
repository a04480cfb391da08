#pragma once

#include "base/result.h"
#include "crypto/signature.h"

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

// What this device signs its receipts with; made when there is none. A control plane knows receipts by it, so one that
// can't be read for now is an error and never replaced.
Result<crypto::SigningKey> load_device_signing_key(storage::Storage&);

} // namespace vembra::enterprise
