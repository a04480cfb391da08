#include "storage/databases/upgrades/single_database_split.h"

#include "base/text.h"
#include "storage/databases/full_text.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>
#include <vector>

namespace vembra::storage {

namespace {
struct MovedTable {
    char const* name;
    std::vector<std::string_view> key;
};

// In the order of their references.
MovedTable const TABLES[] = {
    {"projects", {"id"}}, {"project_intelligence", {"project_id"}}, {"activity_sessions", {"id"}},
    {"focus_blocks", {"id"}}, {"session_embeddings_int8", {"target_id", "target_kind"}},
    {"decisions_and_notes", {"id"}}, {"document_artifacts", {"artifact_id"}}, {"document_chunks", {"chunk_id"}},
    {"document_chunks_v2", {"chunk_id"}}, {"work_actions", {"action_id"}}, {"chat_threads", {"id"}},
    {"chat_messages", {"id"}}, {"kg_entities", {"entity_id"}}, {"kg_relations", {"relation_id"}},
    {"semantic_facts", {"fact_id"}}, {"procedural_memories", {"proc_id"}}, {"meetings", {"id"}},
    {"meeting_utterances", {"id"}}, {"meeting_utterances_fts", {"utterance_id"}}, {"meeting_action_items", {"id"}},
    {"meeting_notes_fts", {"meeting_id"}}, {"consent_records", {"consent_key", "vault_id"}}, {"sync_oplog", {"op_id"}},
    {"sync_cursors", {"peer_device_id", "vault_id"}}, {"sync_outbound_cursors", {"vault_id", "entity_kind"}},
    {"sync_segment_quarantine", {"vault_id", "device_id", "file_name"}},
    {"sync_tombstones", {"entity_id", "entity_kind"}},
    {"compliance_audit_log", {"vault_id", "seq"}}, // its entries are numbered anew
};

Result<bool> has_rows(Connection& system)
{
    static std::string const sql = [] {
        std::vector<std::string> conditions;
        for (MovedTable const& table : TABLES)
            conditions.push_back(fmt::format("EXISTS(SELECT 1 FROM {})", table.name));
        return "SELECT " + text::join(conditions, " OR ");
    }();
    return system.one<bool>(sql);
}

// The vault whose database holds such a row. A row without a vault is the user's own.
VaultId home_of(std::string_view vault)
{
    VaultId const id(vault);
    return id.is_isolated() ? id : VaultId::personal();
}

Result<std::set<VaultId>> vaults_of_rows(Connection& system)
{
    std::set<VaultId> vaults;
    for (MovedTable const& table : TABLES) {
        TRY(system.each(fmt::format("SELECT DISTINCT vault_id FROM {}", table.name),
            [&](Row const& row) { vaults.insert(home_of(row.text(0))); }));
    }
    return vaults;
}

// Rows of the audit log and of the log of changes are numbered by each file for itself.
Result<std::set<std::string>> columns_of(Connection& db, char const* table)
{
    std::set<std::string> columns;
    TRY(db.each(
        "SELECT name FROM pragma_table_info(?1) WHERE (?1, name) NOT IN "
        "(VALUES ('compliance_audit_log', 'id'), ('sync_oplog', 'seq'))",
        [&](Row const& row) { columns.emplace(row.text(0)); }, table));
    return columns;
}

Result<void> copy_table(Connection& system, Connection& db, VaultId const& home, MovedTable const& table)
{
    std::vector<std::string> columns;
    std::ranges::set_intersection(
        TRY(columns_of(system, table.name)), TRY(columns_of(db, table.name)), std::back_inserter(columns));
    auto const position = [&](std::string_view column) { return std::ranges::find(columns, column) - columns.begin(); };
    std::string const names = text::join(columns, ", ");
    std::string const insert =
        fmt::format("INSERT OR IGNORE INTO {} ({}) VALUES ({})", table.name, names, placeholders(1, columns.size()));
    std::string const is_there = fmt::format("SELECT 1 FROM {} WHERE ({}) = ({})", table.name,
        text::join(table.key, ", "), placeholders(1, table.key.size()));
    return system.each(fmt::format("SELECT {} FROM {}", names, table.name), [&](Row const& row) -> Result<void> {
        VaultId const vault(row.text(int(position("vault_id"))));
        if (home_of(vault.text()) != home)
            return {};
        std::vector<records::ColumnValue> values;
        for (size_t i = 0; i < columns.size(); ++i)
            values.push_back(row.value(int(i)));
        values[size_t(position("vault_id"))] = std::string_view(vault.text());
        std::vector<records::ColumnValue> key;
        for (std::string_view column : table.key)
            key.push_back(values[size_t(position(column))]);
        if (TRY(db.run(insert, values)) == 0 && !TRY(db.first<int>(is_there, key)))
            return fail(
                ErrorCode::Database, fmt::format("A row of {} has no place in vault '{}'", table.name, home.text()));
        return {};
    });
}

Result<void> empty_tables(Connection& system)
{
    for (char const* full_text : {"session_fts", "document_chunks_fts_v2"})
        TRY(system.run(fmt::format("DELETE FROM {}", full_text)));
    for (auto table = std::rbegin(TABLES); table != std::rend(TABLES); ++table)
        TRY(system.run(fmt::format("DELETE FROM {}", table->name)));
    return {};
}
} // namespace

Result<bool> awaits_split(Storage& storage)
{
    return storage.read_system(has_rows);
}

Result<void> split_legacy_single_database(Storage& storage)
{
    if (!TRY(awaits_split(storage)))
        return {};
    std::set<VaultId> const vaults = TRY(storage.read_system(vaults_of_rows));
    for (VaultId const& vault : vaults) // a new one's key lies in the system database, and must last before its rows do
        TRY(storage.write(vault, [](Connection&) { return Result<void>(); }));
    TRY(storage.write_system([&](Connection& system) -> Result<void> {
        for (VaultId const& vault : vaults) {
            TRY(storage.write_unlinked(vault, [&](Connection& db) -> Result<void> {
                for (MovedTable const& table : TABLES)
                    TRY(copy_table(system, db, vault, table));
                TRY(repeat_upkeep_of_earlier_rows(db));
                // Their numbers are new, and so is their full text.
                return db.execute("DELETE FROM session_fts; DELETE FROM document_chunks_fts_v2");
            }));
        }
        return empty_tables(system);
    }));
    for (VaultId const& vault : vaults)
        TRY(fill_full_text(storage, vault));
    return storage.compact_system();
}

} // namespace vembra::storage
