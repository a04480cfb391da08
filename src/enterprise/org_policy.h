#pragma once

#include "base/result.h"
#include "storage/program/enterprise_state.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class Connection;
}

namespace vembra::enterprise {

// What an organisation's authority has signed, whatever it says.
struct SignedByAuthority {
    std::string_view tenant_id;
    std::string_view public_key_hex;
    std::string_view signature_hex;
    std::string_view signed_text;
};
Result<void> verify_authority(SignedByAuthority const&, std::vector<std::string> const& authorities);

std::string signed_text(storage::OrgPolicyManifest const&);
// Whether one of these authorities has signed what the organisation counts as its own.
Result<void> verify_org_policy_manifest(storage::OrgPolicyManifest const&, std::vector<std::string> const& authorities);

// A tenant has one manifest, and a manifest one tenant.
Result<void> upsert_org_policy_manifest(storage::Connection& system, storage::OrgPolicyManifest const&);
// The same for one out of a file, which may be an old one: it takes the place of no newer one, nor of another tenant's.
Result<void> enrol_org_policy_manifest(
    storage::Connection& system, storage::OrgPolicyManifest const&, std::vector<std::string> const& authorities);

} // namespace vembra::enterprise
