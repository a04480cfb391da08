#include "connectors/sync_state.h"

#include "storage/storage.h"

namespace vembra::connectors {

Result<std::optional<ConnectorSyncState>> load_sync_state(
    storage::Storage& storage, VaultId const& vault, std::string_view name)
{
    return storage.read(vault, [&](storage::Connection& db) -> Result<std::optional<ConnectorSyncState>> {
        std::optional<ConnectorSyncState> state;
        TRY(db.each(
            "SELECT cursor, last_synced_ms, item_count FROM connector_sync_state WHERE vault_id = ?1 AND kind = ?2",
            [&](storage::Row const& row) {
                state = {row.is_null(0) ? std::nullopt : std::optional<std::string>(row.text(0)), row.integer(1),
                    row.integer(2)};
            },
            vault.text(), name));
        return state;
    });
}

Result<void> save_sync_state(
    storage::Storage& storage, VaultId const& vault, std::string_view name, ConnectorSyncState const& state)
{
    return storage.write(vault, [&](storage::Connection& db) -> Result<void> {
        TRY(db.run("INSERT INTO connector_sync_state (vault_id, kind, cursor, last_synced_ms, item_count) "
                   "VALUES (?1, ?2, ?3, ?4, ?5) ON CONFLICT(vault_id, kind) DO UPDATE SET "
                   "cursor = COALESCE(excluded.cursor, connector_sync_state.cursor), "
                   "last_synced_ms = excluded.last_synced_ms, item_count = excluded.item_count",
            vault.text(), name, state.cursor, state.last_synced_ms, state.item_count));
        return {};
    });
}

Result<std::vector<std::string>> list_parts(storage::Storage& storage, VaultId const& vault, std::string_view kind)
{
    std::vector<std::string> parts;
    TRY(storage.read(vault, [&](storage::Connection& db) {
        return db.each(
            "SELECT kind FROM connector_sync_state WHERE vault_id = ?1 AND kind > ?2 || '/' AND kind < ?2 || '0'",
            [&](storage::Row const& row) { parts.emplace_back(row.text(0).substr(kind.size() + 1)); }, vault.text(),
            kind);
    }));
    return parts;
}

Result<void> erase_sync_state(storage::Connection& db, VaultId const& vault, std::string_view kind)
{
    TRY(db.run("DELETE FROM connector_sync_state WHERE vault_id = ?1 AND "
               "(kind = ?2 OR (kind > ?2 || '/' AND kind < ?2 || ';'))", // "github:brought", "github/ann/notes"
        vault.text(), kind));
    return {};
}

} // namespace vembra::connectors
