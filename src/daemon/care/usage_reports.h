#pragma once

#include "base/result.h"
#include "records/record.h"

#include <optional>
#include <string>

namespace vembra::storage {
class Storage;
}

// Whether anonymous reports of how the program is used may be sent. Nothing sends any yet; whoever does asks here
// first.
namespace vembra::daemon {

struct AnonymousTelemetryStatus {
    bool enabled = false; // the user wants it, and nothing forbids it
    bool policy_blocked = false;
    std::optional<std::string> block_reason;

    static records::RecordTable const& record();
};

AnonymousTelemetryStatus anonymous_telemetry_allowed(storage::Storage&);
std::optional<std::string> telemetry_block_reason(storage::Storage&);
// Taking the permission back is never refused.
Result<AnonymousTelemetryStatus> set_anonymous_telemetry_opt_in(storage::Storage&, bool enabled);

} // namespace vembra::daemon
