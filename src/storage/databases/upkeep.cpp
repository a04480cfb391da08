#include "storage/databases/upkeep.h"

#include "storage/databases/full_text.h"
#include "storage/databases/upgrades/named_tombstones.h"
#include "storage/databases/upgrades/sealing_migration.h"
#include "storage/databases/upgrades/single_database_split.h"
#include "storage/databases/upgrades/stamp_repair.h"
#include "storage/erasure/noise.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"
#include "storage/sync/future_stamps.h"
#include "storage/sync/oplog_payloads.h"

namespace vembra::storage {

static Result<void> seed_audit_genesis(Storage& storage)
{
    VaultId const personal;
    bool const has_entries = TRY(storage.read(personal, [](Connection& db) {
        return db.one<bool>("SELECT EXISTS(SELECT 1 FROM compliance_audit_log WHERE vault_id = 'personal')");
    }));
    if (has_entries || TRY(awaits_split(storage))) // the first entry may be among the rows that come from there
        return {};
    return ensure_vault_audit_genesis(storage, personal);
}

static Result<void> fill_missing_full_text(Storage& storage)
{
    for (VaultId const& vault : TRY(storage.list_vault_ids()))
        TRY(fill_full_text(storage, vault));
    return {};
}

// What was deleted or replaced stands in the files until their logs are written there. The desktop program ends without
// that, and so does one that is killed.
static Result<void> write_logs_to_files(Storage& storage)
{
    return storage.clear_unused_logs();
}

Result<void> repeat_upkeep_of_earlier_rows(Connection& db)
{
    return db.execute("DELETE FROM daemon_kv_settings WHERE setting_key = 'all_rows_sealed'; "
                      "DROP INDEX IF EXISTS idx_noisy_documents");
}

std::vector<UpkeepStep> startup_upkeep()
{
    return {
        {"Legacy single-DB physical split migration error", split_legacy_single_database},
        {"Startup v12 encryption/audit migration error", seal_rows_of_earlier_versions},
        {"Startup filling of full-text indexes encountered non-fatal error", fill_missing_full_text},
        {"Startup audit genesis seeding error", seed_audit_genesis},
        {"Startup purge of noisy telemetry/assets encountered non-fatal error", purge_noisy_telemetry_and_assets},
        {"Startup migration of plaintext project metadata encountered non-fatal error",
            encrypt_plaintext_project_metadata},
        {"Startup migration of legacy/corrupted HLC timestamps encountered non-fatal error",
            sync::repair_stamps_of_earlier_versions},
        {"Startup clearing of names from tombstones encountered non-fatal error", sync::take_names_out_of_tombstones},
        {"Startup return from a clock that was ahead encountered non-fatal error",
            [](Storage& storage) { return sync::bring_back_future_stamps(storage); }},
        {"Startup normalization of sync_oplog payloads encountered non-fatal error",
            sync::seal_logged_changes_of_earlier_versions},
        {"Startup clearing of the databases' logs encountered non-fatal error", write_logs_to_files},
    };
}

} // namespace vembra::storage
