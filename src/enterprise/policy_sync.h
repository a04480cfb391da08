#pragma once

#include "enterprise/control_plane.h"
#include "enterprise/trust.h"
#include "storage/program/enterprise_state.h"

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::enterprise {

// What this device knows of its organisation, and what that has decided for it.
struct EnterprisePolicySyncStatus {
    bool configured = false;
    std::optional<std::string> tenant_id;
    std::optional<std::string> control_plane_url;
    uint64_t policy_epoch = 0;
    uint64_t user_authz_epoch = 0;
    protocol::ByodPolicyMode byod_policy_mode = protocol::ByodPolicyMode::AttestedByod;
    bool allow_personal_vault = true;
    bool read_access_locked = false;
    int64_t last_synced_unix = 0;
    std::optional<std::string> issuer_pubkey_hex; // who signs its policy

    static records::RecordTable const& record();
};
Result<EnterprisePolicySyncStatus> enterprise_policy_sync_status(storage::Storage&);
Result<std::string> configured_tenant(storage::Storage&); // empty without one

// The spaces that a user makes for himself, on a device without an organisation, are filed under this name. No
// organisation has it.
inline constexpr std::string_view NO_ORGANISATION = "local_team";

// Which organisation this device belongs to, and how it is reached.
struct ControlPlaneBinding {
    std::string tenant_id;
    std::string control_plane_url;
    std::optional<std::string> bearer_token; // without one, that which is there stays
    std::optional<std::string> authority_pubkey_hex; // the same, while the organisation is the same
    std::optional<std::string> registered_device_uuid; // what the control plane calls this device
    bool from_administrator = false;
};
// Any server can call itself by an organisation's name. One that this device holds anything of is reached where it was,
// unless the device's administrator says otherwise; that holds for its policy, too.
Result<void> save_local_enterprise_state(storage::Storage&, ControlPlaneBinding);
// For a device that has nothing of the organisation any more, and no lease: it is neither asked nor obeyed from now on.
Result<void> forget_control_plane(storage::Storage&, std::string_view tenant);

// What becomes of another policy that has the number of the one that holds, or a lower one.
enum class NotNewer {
    IsReplay,
    SameSaysNothingNew,
    SaysNothingNew, // a control plane may have been restored from a backup
};

struct PolicySource {
    std::string_view control_plane_url;
    bool from_administrator = false; // who named that address
};

// Takes over a signed policy, unless this device has already been told a newer one.
Result<void> apply_policy_envelope(
    storage::Storage&, protocol::SignedPolicyEnvelope const&, TrustAnchors const&, PolicySource, NotNewer);

// One authority may sign for many organisations. What a control plane answers must be about the one that it is asked
// for.
Result<void> refuse_other_organisation(storage::Storage&, protocol::SignedPolicyEnvelope const&);

// Asks for it.
Result<EnterprisePolicySyncStatus> trigger_enterprise_policy_sync(
    storage::Storage&, ControlPlane const&, TrustAnchors const&);

} // namespace vembra::enterprise
