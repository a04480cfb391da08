#include "storage/databases/upgrades/named_tombstones.h"

#include "storage/databases/care.h"
#include "storage/erasure/forgetting.h"
#include "storage/erasure/marks.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/sync/tombstones.h"

namespace vembra::storage::sync {

static Result<void> follow_nameless(
    Connection& db, VaultId const& vault, Result<SecretBytes> const& audit_key, int64_t now_ms)
{
    auto found = TRY(load_tombstones_after(db, vault, std::nullopt, size_t(INT64_MAX)));
    std::erase_if(found, [](SyncTombstoneRecord const& tombstone) { return !is_mark(tombstone.entity_id); });
    std::vector<SyncTombstoneRecord> const as_told = found;
    TRY(name_as_here(db, found));
    uint64_t followed = 0;
    for (size_t i = 0; i < found.size(); ++i) {
        std::string_view const id = found[i].entity_id;
        if (id == as_told[i].entity_id)
            continue;
        TRY(apply_tombstones(db, vault, {&found[i], 1}, now_ms, followed));
        constexpr std::string_view OVERVIEW = "project#";
        if (!id.starts_with(OVERVIEW))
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

    constexpr std::string_view NAMED =
        "FROM sync_tombstones WHERE id_in_tombstone(entity_kind, entity_id) <> entity_id";
    struct Named {
        std::string id;
        std::string kind;
        std::string vault;
        Deletion deletion;
    };
    std::vector<Named> named;
    TRY(db.each("SELECT entity_id, entity_kind, vault_id, hlc_timestamp, origin_device_id, reason, purged_at_ms "
            + std::string(NAMED),
        [&](Row const& row) {
            auto const text = [&](int column) { return row.get<std::string>(column); };
            named.push_back({text(0), text(1), text(2), {text(3), text(4), text(5), row.integer(6)}});
        }));
    for (Named const& one : named)
        TRY(write_tombstone(db, VaultId(one.vault), one.kind, one.id, one.deletion));
    TRY(db.run("DELETE " + std::string(NAMED)));
    TRY(db.run(
        "UPDATE sync_oplog SET entity_id = id_in_tombstone(entity_kind, entity_id) WHERE op_kind = 'TOMBSTONE'"));
    TRY(db.run("UPDATE sync_outbound_cursors SET last_exported_row_id = ''"));
    return named.empty() ? Result<void>() : note_traces(db);
}

Result<void> take_names_out_of_tombstones(Storage& storage)
{
    constexpr std::string_view DONE = "tombstones_without_names";
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (TRY(storage.read(vault, [&](Connection& db) { return get_setting(db, DONE); })))
            continue;
        auto const audit_key = storage.audit_key(vault);
        TRY(storage.write(vault, [&](Connection& db) -> Result<void> {
            TRY(take_names_out(db, audit_key, storage.clock().now_ms()));
            return set_setting(db, DONE, "true");
        }));
    }
    return {};
}

} // namespace vembra::storage::sync
