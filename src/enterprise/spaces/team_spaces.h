#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "protocol/control_plane.h"
#include "records/compliance_mode.h"
#include "records/vault_id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The spaces that this device shares with other members of an organisation. Each has a vault of its own.
namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

class ControlPlane;
using protocol::SpaceRole;

struct LocalTeamSpaceRecord {
    std::string space_id;
    std::string tenant_id;
    std::string slug;
    std::string display_name;
    SpaceRole role = SpaceRole::Member; // of this device's user
    ComplianceMode compliance_mode = ComplianceMode::Standard;
    uint32_t key_epoch = 1;
    std::optional<std::string> control_plane_url; // without one nobody shares it yet
    std::optional<std::string> last_synced_hlc; // what the control plane last listed; the rounds don't go by it
    int64_t last_synced_at_ms = 0;
    int64_t created_at_ms = 0;

    VaultId vault() const { return VaultId("space:" + space_id); }

    static records::RecordTable const& record();
};

Result<std::vector<LocalTeamSpaceRecord>> list_team_spaces(storage::Storage&); // oldest first
Result<std::optional<LocalTeamSpaceRecord>> get_team_space(storage::Storage&, std::string_view space_id);

struct TeamSpace {
    std::string tenant_id;
    std::string space_id;
    std::string slug;
    std::string display_name;
    SpaceRole role = SpaceRole::Member;
    ComplianceMode compliance_mode = ComplianceMode::Standard;
    std::optional<std::string> control_plane_url;
};
// Makes the space with its vault, or changes what an existing one is called and who the user is there. A vault keeps
// its key; a space never passes from one organisation to another, whatever a control plane says.
Result<LocalTeamSpaceRecord> upsert_team_space(storage::Storage&, TeamSpace);
// A space whose key the organisation lends this device. Its control plane tells what the space is called and what the
// user may do there; one that doesn't know the question gets members, and refuses what they may not do.
Result<void> add_leased_team_space(
    storage::Storage&, ControlPlane const&, std::string_view tenant_id, std::string_view space_id);

Result<void> set_space_last_synced_hlc(
    storage::Storage&, std::string_view space_id, std::string_view stamp, int64_t now_ms);

} // namespace vembra::enterprise
