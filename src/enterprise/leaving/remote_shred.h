#pragma once

#include "base/result.h"
#include "crypto/signature.h"
#include "protocol/remote_shred.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::storage {
class Storage;
}

// An organisation has its data erased from this device. Nothing else may go: an order counts only for the organisation
// that signed it, for the device that it names, and once. The user's own memory is never reached.
namespace vembra::enterprise {

class ControlPlane;

struct ShredContext {
    storage::Storage& storage;
    std::vector<std::string> const& authority_keys;
    crypto::SigningKey const& device_key; // receipts are signed with it
    std::string device_id;
    ControlPlane const* control_plane = nullptr; // without one nobody is told, and nothing can be saved first
};

struct RemoteShredOutcome {
    enum class Kind : uint8_t { ImmediateCompleted, LegalHoldDeferred, LegalHoldCompleted, EmergencyCompleted };
    Kind kind = Kind::ImmediateCompleted;
    std::optional<protocol::ShredReceipt> receipt; // none while it is deferred
    std::string reason; // of that
};

// Carries an order out, from wherever it was interrupted. An order that isn't for this device, or is past, changes
// nothing; every other error leaves it pending, and it goes on when it is given again.
Result<RemoteShredOutcome> handle_remote_shred(ShredContext const&, protocol::RemoteShredCommand const&);

} // namespace vembra::enterprise
