#include "storage/program/legal_holds.h"

#include "storage/databases/connection.h"

#include <fmt/format.h>

namespace vembra::storage {

Result<bool> is_legal_hold_active(Connection& system, VaultId const& vault)
{
    return system.one<bool>(
        "SELECT EXISTS(SELECT 1 FROM local_legal_holds WHERE vault_id = ?1 AND active <> 0)", vault.text());
}

Result<std::vector<std::string>> list_held_vaults(Connection& system)
{
    std::vector<std::string> held;
    TRY(system.each("SELECT DISTINCT vault_id FROM local_legal_holds WHERE active <> 0",
        [&](Row const& row) { held.emplace_back(row.text(0)); }));
    return held;
}

Result<void> place_legal_hold(Connection& system, std::string_view hold_id, VaultId const& vault, int64_t now_unix)
{
    TRY(system.run("INSERT INTO local_legal_holds (hold_id, vault_id, active, applied_at) VALUES (?1, ?2, 1, ?3) "
                   "ON CONFLICT(hold_id) DO UPDATE SET vault_id = excluded.vault_id, active = excluded.active, "
                   "applied_at = excluded.applied_at",
        hold_id, vault.text(), now_unix));
    return {};
}

// The vault stands in it, so that nobody's order ends the holds of another one.
static std::string hold_of_shred(std::string_view command_id, VaultId const& vault)
{
    return fmt::format("shred_{}_{}", command_id, vault.text());
}

Result<void> place_shred_legal_hold(
    Connection& system, std::string_view command_id, VaultId const& vault, int64_t now_unix)
{
    return place_legal_hold(system, hold_of_shred(command_id, vault), vault, now_unix);
}

Result<void> release_shred_legal_hold(Connection& system, std::string_view command_id, VaultId const& vault)
{
    TRY(system.run("UPDATE local_legal_holds SET active = 0 WHERE hold_id = ?1", hold_of_shred(command_id, vault)));
    return {};
}

static constexpr char const* RECORDS_OF_A_VAULT[] = {"activity_sessions", "focus_blocks", "work_actions",
    "document_artifacts", "document_chunks", "document_chunks_v2", "chat_threads", "chat_messages", "kg_entities",
    "kg_relations", "decisions_and_notes", "semantic_facts", "procedural_memories", "project_intelligence", "projects",
    "meetings", "meeting_utterances", "meeting_action_items", "compliance_audit_log"};

Result<void> forbid_erasing(Connection& db, std::vector<std::string> const& held_vaults)
{
    bool const has_guards =
        TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_temp_master WHERE name = 'held_vaults')"));
    if (!has_guards && held_vaults.empty())
        return {};
    if (!has_guards) {
        TRY(db.execute("CREATE TEMP TABLE held_vaults (vault_id TEXT PRIMARY KEY) WITHOUT ROWID"));
        for (char const* table : RECORDS_OF_A_VAULT)
            TRY(db.execute(
                fmt::format("CREATE TEMP TRIGGER keep_held_{0} BEFORE DELETE ON main.{0} "
                            "WHEN OLD.vault_id IN (SELECT vault_id FROM held_vaults) BEGIN "
                            "SELECT RAISE(ABORT, 'LEGAL_HOLD_ACTIVE: Nothing of this vault may be erased while an "
                            "active legal hold is enforced.'); END",
                    table)));
    }
    TRY(db.run("DELETE FROM temp.held_vaults"));
    for (std::string const& vault : held_vaults)
        TRY(db.run("INSERT INTO temp.held_vaults VALUES (?1)", vault));
    return {};
}

} // namespace vembra::storage
