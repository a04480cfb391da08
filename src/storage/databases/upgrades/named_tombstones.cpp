#include "storage/databases/upgrades/named_tombstones.h"

#include "storage/databases/care.h"
#include "storage/erasure/forgetting.h"
#include "storage/erasure/marks.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"
#include "storage/sync/sync_state.h"
#include "storage/sync/tombstones.h"

#include <fmt/format.h>

namespace vembra::storage::sync {

// The few rows with a name, as people leave them who go back to an earlier version for a while. The index makes it
// cheap to ask for them at each start.
static constexpr std::string_view NAMED =
    "entity_id NOT GLOB 'gone:*' AND (entity_id GLOB 'project#*' "
    "OR replace(lower(entity_kind), '_', '') IN ('kgentity', 'kgentities', 'kgrelation', 'kgrelations'))";
static constexpr std::string_view INDEX = "idx_named_tombstones";

static Result<bool> is_due(Connection& db)
{
    if (!TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE name = ?1)", INDEX)))
        return true;
    return TRY(db.one<bool>(
               fmt::format("SELECT EXISTS(SELECT 1 FROM sync_tombstones INDEXED BY {} WHERE {})", INDEX, NAMED)))
        || TRY(has_earlier_version_read_files(db));
}

static Result<void> follow_nameless(
    Connection& db, VaultId const& vault, Result<SecretBytes> const& audit_key, int64_t now_ms)
{
    auto found = TRY(load_tombstones_after(db, vault, std::nullopt, size_t(INT64_MAX)));
    std::erase_if(found, [](SyncTombstoneRecord const& tombstone) { return !is_mark(tombstone.entity_id); });
    TRY(NamesHere().put_into(db, found));
    std::erase_if(found, [](SyncTombstoneRecord const& tombstone) { return is_mark(tombstone.entity_id); });
    uint64_t followed = 0;
    TRY(apply_tombstones(db, vault, found, now_ms, followed));
    for (SyncTombstoneRecord const& tombstone : found) {
        constexpr std::string_view OVERVIEW = "project#";
        std::string_view const id = tombstone.entity_id;
        if (!id.starts_with(OVERVIEW) || TRY(stamp_of(db, RecordKind::Document, id))) // or it has been written anew
            continue;
        std::string const project(id.substr(OVERVIEW.size()));
        if (TRY(has_anything_of(db, vault, project))) {
            TRY(erase_what_was_found_out(db, vault, project));
            continue;
        }
        TRY(erase_project(db, vault, project));
        if (audit_key)
            TRY(scrub_things_from_audit_log(db, *audit_key, vault, {{project}}));
    }
    return followed > 0 ? note_traces(db) : Result<void>();
}

static Result<void> take_names_out(Connection& db, Result<SecretBytes> const& audit_key, int64_t now_ms)
{
    std::vector<VaultId> vaults;
    TRY(db.each(
        "SELECT DISTINCT vault_id FROM sync_tombstones", [&](Row const& row) { vaults.emplace_back(row.text(0)); }));
    for (VaultId const& vault : vaults)
        TRY(follow_nameless(db, vault, audit_key, now_ms));

    TRY(db.execute(fmt::format("CREATE INDEX IF NOT EXISTS {} ON sync_tombstones (entity_id) WHERE {}", INDEX, NAMED)));
    // The later of two deletions stays.
    int64_t const named = TRY(db.run(fmt::format(
        "UPDATE OR REPLACE sync_tombstones AS t SET entity_id = id_in_tombstone(entity_kind, entity_id) WHERE {} "
        "AND NOT EXISTS (SELECT 1 FROM sync_tombstones o WHERE o.entity_id = id_in_tombstone(t.entity_kind, "
        "t.entity_id) AND o.entity_kind = t.entity_kind AND o.hlc_timestamp >= t.hlc_timestamp)",
        NAMED)));
    TRY(db.run(fmt::format("DELETE FROM sync_tombstones WHERE {}", NAMED)));
    TRY(db.run(
        "UPDATE sync_oplog SET entity_id = id_in_tombstone(entity_kind, entity_id) WHERE op_kind = 'TOMBSTONE'"));
    TRY(db.run("UPDATE sync_outbound_cursors SET last_exported_row_id = ''"));
    TRY(note_read_files(db));
    return named > 0 ? note_traces(db) : Result<void>();
}

Result<void> take_names_out_of_tombstones(Storage& storage)
{
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (!TRY(storage.read(vault, is_due)))
            continue;
        auto const audit_key = storage.audit_key(vault);
        TRY(storage.write(
            vault, [&](Connection& db) { return take_names_out(db, audit_key, storage.clock().now_ms()); }));
    }
    return {};
}

} // namespace vembra::storage::sync
