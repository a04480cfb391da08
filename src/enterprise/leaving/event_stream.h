#pragma once

#include "base/result.h"
#include "protocol/remote_shred.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>

namespace vembra::records {
class RecordTable;
struct EnumTexts;
} // namespace vembra::records
namespace vembra::storage {
class Storage;
}

// What a control plane has to say at once: that somebody may no longer read something, or that it is to be erased.
namespace vembra::enterprise {

class ControlPlane;

enum class EnterpriseEventType : uint8_t { RevokeCapability, RemoteShred, PolicyEpochBumped };
records::EnumTexts const& texts_of(EnterpriseEventType);

struct EnterpriseEventEnvelope {
    std::string event_id;
    EnterpriseEventType event_type = EnterpriseEventType::PolicyEpochBumped;
    std::string tenant_id;
    std::optional<std::string> target_user_id;
    uint64_t policy_epoch = 0;
    std::optional<uint64_t> user_authz_epoch;
    std::optional<protocol::RemoteShredCommand> shred_command;
    int64_t issued_at_unix = 0;

    static records::RecordTable const& record();
};

// Reads the stream until it ends, which may take as long as the program runs. `on_shred` gets the orders; each is
// carried out before the next event is read.
Result<void> run_event_listener(storage::Storage&, ControlPlane const&,
    std::function<void(protocol::RemoteShredCommand const&)> const& on_shred, std::stop_token);

// Events aren't signed. One of an organisation that this device doesn't belong to says nothing.
Result<void> follow_event(storage::Storage&, EnterpriseEventEnvelope const&,
    std::function<void(protocol::RemoteShredCommand const&)> const& on_shred);

} // namespace vembra::enterprise
