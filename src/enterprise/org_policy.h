#pragma once

#include "base/result.h"
#include "storage/program/enterprise_state.h"

#include <string>
#include <vector>

namespace vembra::storage {
class Connection;
}

namespace vembra::enterprise {

// Whether one of these authorities has signed what the organisation counts as its own.
Result<void> verify_org_policy_manifest(storage::OrgPolicyManifest const&, std::vector<std::string> const& authorities);

// A tenant has one manifest, and a manifest one tenant.
Result<void> upsert_org_policy_manifest(storage::Connection& system, storage::OrgPolicyManifest const&);

} // namespace vembra::enterprise
