#pragma once

#include "base/result.h"
#include "protocol/signed_policy.h"
#include "records/vault_id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What an organisation has decided about its data on this device, as far as the store must obey it.
namespace vembra::records {
class RecordTable;
}

namespace vembra::storage {

class Connection;

using protocol::ByodPolicyMode;

struct LocalEnterpriseState {
    std::optional<std::string> tenant_id;
    std::optional<std::string> control_plane_url;
    std::optional<std::string> issuer_public_key_hex;
    std::optional<std::string> envelope_json; // the signed policy as it came
    uint64_t policy_epoch = 0;
    uint64_t user_authz_epoch = 0;
    int64_t last_seen_unix = 0;
    bool personal_vault_allowed = true;
    bool read_access_locked = false;
    ByodPolicyMode byod_policy_mode = ByodPolicyMode::AttestedByod;

    // The organisation has had everything erased here and isn't reached any more.
    bool has_left() const { return read_access_locked && !control_plane_url && !envelope_json; }
    bool enrolled() const
    {
        return !has_left() && ((control_plane_url && !control_plane_url->empty()) || policy_epoch > 0);
    }
    bool zero_disk() const { return enrolled() && byod_policy_mode == ByodPolicyMode::ZeroDiskByod; }
};

// What an organisation counts as its own, from the moment the device joined it.
struct OrgPolicyManifest {
    std::string manifest_id;
    std::string tenant_id;
    std::string organization_name;
    std::vector<std::string> allowed_domains;
    bool enforce_hipaa = false;
    bool enforce_gdpr = false;
    bool enforce_soc2 = false;
    bool allow_cloud_sync = true;
    std::vector<std::string> restricted_repo_patterns; // host and owner
    std::vector<std::string> restricted_path_prefixes;
    std::string public_key_hex; // of whoever signed it
    std::string signature_hex;
    int64_t enrolled_at_ms = 0;

    static records::RecordTable const& record();
};

// Of the organisation that the device is set up with, or else the one heard from last; the defaults when it knows none.
// All of these take a connection of the system database, and any failure is an error: a decision that can't be read
// isn't taken for "no decision".
Result<LocalEnterpriseState> load_enterprise_state(Connection& system);
Result<std::vector<LocalEnterpriseState>> list_enterprise_states(Connection& system); // of all, that one first
// The same of the organisation whose vault this is; of a space that nobody knows, that of the one heard from last.
Result<LocalEnterpriseState> load_enterprise_state_of(Connection& system, VaultId const&);
Result<std::vector<OrgPolicyManifest>> list_org_policy_manifests(Connection& system); // newest first
Result<bool> vault_read_access_locked(Connection& system, VaultId const&);
Result<bool> has_team_spaces(Connection& system); // or had: the table is there
Result<std::vector<VaultId>> list_spaces_of_tenant(Connection& system, std::string_view tenant);
Result<std::vector<VaultId>> list_vaults_of_others(Connection& system, std::string_view tenant);

// Writers call this first: the table grew, and the schema script makes only its first columns.
Result<void> ensure_local_enterprise_state_table(Connection& system);

} // namespace vembra::storage
