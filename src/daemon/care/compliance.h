#pragma once

#include "base/secret_bytes.h"
#include "records/vault_profile.h"
#include "storage/erasure/erasure.h"

#include <stop_token>

namespace vembra::storage {
class Storage;
}

// How long a vault keeps what it holds. A legal hold outweighs it.
namespace vembra::storage {
class ColumnCipher;
}

namespace vembra::daemon::compliance {

Result<records::VaultProfile> update_compliance_policy(
    storage::Storage&, VaultId const&, ComplianceMode, uint32_t retention_days, bool allow_cloud_llm);

// A team's or an organisation's vault comes with a number of days, and keeps everything until its user chooses one. 0
// is for ever.
Result<uint32_t> chosen_retention_days(storage::Storage&, records::VaultProfile const&);

// Erases what is older than the vault keeps, and gives the number of records. A failure erases nothing.
Result<uint64_t> enforce_retention_ttl(storage::Storage&, VaultId const&);
void enforce_all_retention(storage::Storage&, std::stop_token); // in every vault; what fails is logged

struct ExpiryContext {
    VaultId vault;
    int64_t cutoff_ms = 0; // what ended before is expired
    uint32_t retention_days = 0;
    storage::Deletion deletion;
    SecretBytes const& audit_key;
    storage::ColumnCipher const* cipher = nullptr; // without it the graph keeps the names of expired projects
};
Result<uint64_t> purge_expired_rows(storage::Connection&, ExpiryContext const&); // in its caller's transaction

} // namespace vembra::daemon::compliance
