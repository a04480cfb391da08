#include "storage/databases/upkeep.h"

#include "storage/program/audit_log.h"
#include "storage/storage.h"

namespace vembra::storage {

static Result<void> seed_audit_genesis(Storage& storage)
{
    VaultId const personal;
    bool const has_entries = TRY(storage.read(personal, [](Connection& db) {
        return db.one<bool>("SELECT EXISTS(SELECT 1 FROM compliance_audit_log WHERE vault_id = 'personal')");
    }));
    return has_entries ? Result<void>() : compliance::ensure_vault_audit_genesis(storage, personal);
}

std::vector<UpkeepStep> startup_upkeep()
{
    return {
        {"Startup audit genesis seeding error", seed_audit_genesis},
    };
}

} // namespace vembra::storage
