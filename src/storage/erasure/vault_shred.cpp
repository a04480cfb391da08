#include "storage/erasure/purge.h"

#include "base/identifiers.h"
#include "storage/program/audit_log.h"

#include <fmt/format.h>

namespace vembra::storage::documents {

Result<VaultShredResult> delete_vault_data(Connection& db, VaultShredRequest const& request)
{
    std::string const& vault = request.vault.text();
    VaultShredResult result;
    struct Step {
        std::string_view rows;
        uint64_t VaultShredResult::*count = nullptr;
    };
    // What refers to others goes before them, and search entries while the rows still tell which they are.
    static constexpr Step STEPS[] = {
        {"chat_messages WHERE vault_id = ?1"},
        {"chat_threads WHERE vault_id = ?1"},
        {"kg_relations WHERE vault_id = ?1"},
        {"kg_entities WHERE vault_id = ?1"},
        {"semantic_facts WHERE vault_id = ?1"},
        {"procedural_memories WHERE vault_id = ?1"},
        {"meeting_utterances_fts WHERE vault_id = ?1"},
        {"meeting_action_items WHERE vault_id = ?1"},
        {"meeting_utterances WHERE vault_id = ?1"},
        {"meetings WHERE vault_id = ?1"},
        {"work_actions WHERE vault_id = ?1"},
        {"document_chunks WHERE vault_id = ?1"},
        {"document_chunks_fts_v2 WHERE rowid IN (SELECT rowid FROM document_chunks_v2 WHERE vault_id = ?1)"},
        {"document_chunks_v2 WHERE vault_id = ?1"},
        {"document_artifacts WHERE vault_id = ?1"},
        {"session_embeddings_int8 WHERE vault_id = ?1", &VaultShredResult::vectors},
        {"session_fts WHERE rowid IN (SELECT rowid FROM activity_sessions WHERE vault_id = ?1)"},
        {"activity_sessions WHERE vault_id = ?1", &VaultShredResult::sessions},
        {"focus_blocks WHERE vault_id = ?1", &VaultShredResult::focus_blocks},
        {"decisions_and_notes WHERE vault_id = ?1"},
        {"project_intelligence WHERE vault_id = ?1"},
        {"projects WHERE vault_id = ?1"},
        {"sync_oplog WHERE vault_id = ?1"},
    };
    for (Step const& step : STEPS) {
        int64_t const deleted = TRY(db.run(fmt::format("DELETE FROM {}", step.rows), vault));
        if (step.count)
            result.*step.count = uint64_t(deleted);
    }

    Deletion deletion = request.deletion;
    deletion.reason = "GDPR Art. 17 Crypto-Shredding";
    std::string const id = fmt::format("vault:{}:gen:{}", vault, request.key_generation);
    TRY(write_tombstone(db, request.vault, "vaultCryptoShred", id, deletion));
    TRY(db.run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, entity_id, "
               "op_kind, synced, created_at_ms) VALUES (?1, ?2, ?3, ?4, 'vault', ?5, 'CRYPTO_SHRED', 0, ?6)",
        random_uuid(), deletion.hlc_timestamp, deletion.device_id, vault, id, deletion.time_ms));

    TRY(compliance::scrub_audit_log_queries(db, request.audit_key, request.vault));
    compliance::AuditEntry const entry =
        TRY(compliance::append_audit_entry(db, request.audit_key, request.vault, "GDPR_ART17_CRYPTO_SHRED",
            fmt::format("Executed GDPR Art. 17 Crypto-Shredding on vault '{}': rotated DEK to generation #{}; wiped {} "
                        "sessions, {} focus blocks, {} Int8 vectors",
                vault, request.key_generation, result.sessions, result.focus_blocks, result.vectors),
            deletion.time_ms));
    result.audit_entry_hash = entry.entry_hash;
    return result;
}

} // namespace vembra::storage::documents
