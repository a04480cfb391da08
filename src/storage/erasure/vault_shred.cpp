#include "storage/erasure/purge.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/log.h"
#include "platform/files.h"
#include "platform/secret_protector.h"
#include "storage/databases/care.h"
#include "storage/databases/vault_files.h"
#include "storage/program/audit_log.h"
#include "storage/program/legal_holds.h"
#include "storage/storage.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/audit_keys.h"
#include "storage/vaults/isolated_vaults.h"
#include "storage/vaults/key_changes.h"
#include "storage/vaults/vault_keys.h"
#include "vector/index_cache.h"

#include <fmt/format.h>

namespace vembra::storage {

namespace {

constexpr std::string_view OF_VAULT = "vault_id = ?1";
struct Table {
    std::string_view name;
    std::string_view rows = OF_VAULT;
    uint64_t GdprPurgeReceipt::*count = nullptr;
};
// What refers to others goes before them, and search entries while the rows still tell which they are.
constexpr Table TABLES[] = {
    {"chat_messages"}, {"chat_threads"}, {"kg_relations"}, {"kg_entities"}, {"semantic_facts"}, {"procedural_memories"},
    {"meeting_utterances_fts"}, {"meeting_notes_fts"}, {"meeting_action_items"}, {"meeting_utterances"}, {"meetings"},
    {"work_actions"}, {"document_chunks"},
    {"document_chunks_fts_v2", "rowid IN (SELECT rowid FROM document_chunks_v2 WHERE vault_id = ?1)"},
    {"document_chunks_v2"}, {"document_artifacts"},
    {"session_embeddings_int8", OF_VAULT, &GdprPurgeReceipt::purged_embeddings},
    {"session_fts", "rowid IN (SELECT rowid FROM activity_sessions WHERE vault_id = ?1)"},
    {"activity_sessions", OF_VAULT, &GdprPurgeReceipt::purged_sessions},
    {"focus_blocks", OF_VAULT, &GdprPurgeReceipt::purged_focus_blocks}, {"decisions_and_notes"},
    {"project_intelligence"}, {"projects"}, {"connector_sync_state"}, // it names repositories and channels
};

constexpr std::string_view SHREDDED = "vaultCryptoShred";

class Shredder {
public:
    Shredder(Storage& storage, VaultId const& vault)
        : m_storage(storage)
        , m_vault(vault)
        , m_has_key_of_its_own(vault.is_isolated())
        , m_receipt {.vault_id = vault.text(), .tombstones_emitted = 1, .crypto_shredded = true}
    {
    }
    Result<GdprPurgeReceipt> run();

private:
    Result<void> make_key();
    Result<std::vector<std::string>> vaults_of_key(Connection&);
    Result<void> empty(Connection&, SecretBytes const& audit_key);
    Result<void> replace_stored_key(Connection& system);
    Result<void> clean_files();

    Storage& m_storage;
    VaultId const& m_vault;
    bool const m_has_key_of_its_own; // otherwise it is that of all vaults in the personal database
    std::string m_new_key; // as it lies in the profile
    std::vector<std::string> m_key_files; // beside archives
    std::vector<std::string> m_held; // vaults of which nothing may be erased
    GdprPurgeReceipt m_receipt;
};

Result<GdprPurgeReceipt> Shredder::run()
{
    int64_t const started_ns = m_storage.clock().monotonic_ns();
    bool const has_database = TRY(m_storage.has_database(m_vault));
    TRY(m_storage.audit_keys().free_from_vault_keys());
    SecretBytes const audit_key = TRY(m_storage.audit_key(m_vault));
    TRY(make_key());
    // Whoever finds that the key has changed waits for the system database, and finds the new one there.
    bool is_empty = false;
    auto const replaced = m_storage.write_system([&](Connection& system) -> Result<void> {
        if (TRY(is_legal_hold_active(system, m_vault)))
            return fail(ErrorCode::Invalid,
                fmt::format("Cannot execute cryptographic shredding for vault '{}': active legal hold prevents "
                            "erasure.",
                    m_vault.text()));
        TRY(system.each("SELECT vault_id FROM local_legal_holds WHERE active <> 0",
            [&](Row const& row) { m_held.emplace_back(row.text(0)); }));
        auto const generation = TRY(
            system.first<uint64_t>("SELECT key_generation FROM vault_profiles WHERE vault_id = ?1", m_vault.text()));
        m_receipt.new_key_generation = generation ? std::max<uint64_t>(*generation + 1, 2) : 1;
        if (has_database)
            TRY(m_storage.write(m_vault, [&](Connection& db) { return empty(db, audit_key); }));
        is_empty = true;
        // A power cut mustn't bring back rows that nothing opens any more.
        if (has_database)
            TRY(m_storage.sync(m_vault));
        return replace_stored_key(system);
    });
    if (!replaced)
        return fail(is_empty ? replaced.error().prefixed("All is erased, but the former key is still there. Erase once "
                                                         "more to destroy it: ")
                             : replaced.error());
    // From here on the memory is gone, whatever fails.
    auto const synced = m_storage.sync_system();
    auto const cleaned = clean_files();
    if (!synced || !cleaned)
        log::warn("vembra_storage", "Traces of the erased vault '{}' stay on the disk for now: {}", m_vault.text(),
            (synced ? cleaned : synced).error().message);
    m_receipt.elapsed_ms = uint64_t((m_storage.clock().monotonic_ns() - started_ns) / 1'000'000);
    return std::move(m_receipt);
}

// A vault with a key of its own gets none: it is made anew when somebody joins it again.
Result<void> Shredder::make_key()
{
    if (m_has_key_of_its_own)
        return {};
    auto const sealed = m_storage.protector().protect(SecretBytes::random(32).view());
    if (!sealed)
        return fail(sealed.error().prefixed("Hardware keychain protection failed during crypto shredding: "));
    m_new_key = hex_encode(*sealed);
    return {};
}

// Vaults of the personal database are all sealed with this key. No command reaches what was only put aside into one of
// them, so it goes, too.
Result<std::vector<std::string>> Shredder::vaults_of_key(Connection& db)
{
    std::vector<std::string> vaults {m_vault.text()};
    for (Table const& table : TABLES) {
        if (table.rows == OF_VAULT)
            TRY(db.each(fmt::format("SELECT DISTINCT vault_id FROM {}", table.name),
                [&](Row const& row) { add_new(vaults, std::string(row.text(0))); }));
    }
    return vaults;
}

Result<void> Shredder::empty(Connection& db, SecretBytes const& audit_key)
{
    std::string const& vault = m_vault.text();
    for (std::string const& id : TRY(vaults_of_key(db))) {
        if (is_one_of(id, m_held))
            return fail(ErrorCode::Invalid,
                fmt::format("The key of vault '{}' can't be destroyed, because vault '{}' needs it too and is under an "
                            "active legal hold.",
                    vault, id));
        for (Table const& table : TABLES) {
            int64_t const deleted = TRY(db.run(fmt::format("DELETE FROM {} WHERE {}", table.name, table.rows), id));
            if (table.count)
                m_receipt.*table.count += uint64_t(deleted);
        }
        // An empty memory has told nothing and heard of nobody.
        for (char const* state : {"sync_oplog", "sync_cursors", "sync_outbound_cursors", "sync_segment_quarantine"})
            TRY(db.run(fmt::format("DELETE FROM {} WHERE vault_id = ?1", state), id));
    }
    // The words of deleted rows stay in an index until it is merged. This one is empty now, and so made anew at once.
    for (char const* index : FULL_TEXT_TABLES) {
        bool const has_text =
            TRY(db.one<bool>("SELECT sql NOT LIKE '%contentless_delete%' FROM sqlite_master WHERE name = ?1", index));
        TRY(db.run(fmt::format("INSERT INTO {0} ({0}) VALUES (?1)", index), has_text ? "rebuild" : "delete-all"));
    }

    Deletion const deletion = TRY(deletion_now(m_storage, db, "GDPR Art. 17 Crypto-Shredding"));
    std::string const id = fmt::format("vault:{}:gen:{}", vault, *m_receipt.new_key_generation);
    TRY(write_tombstone(db, m_vault, SHREDDED, id, deletion));
    TRY(db.run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, entity_id, "
               "op_kind, synced, created_at_ms) VALUES (?1, ?2, ?3, ?4, 'vault', ?5, 'CRYPTO_SHRED', 0, ?6)",
        random_uuid(), deletion.hlc_timestamp, deletion.device_id, vault, id, deletion.time_ms));

    TRY(scrub_audit_log_queries(db, audit_key, m_vault));
    AuditEntry const entry = TRY(append_audit_entry(db, audit_key, m_vault, "GDPR_ART17_CRYPTO_SHRED",
        fmt::format("Executed GDPR Art. 17 Crypto-Shredding on vault '{}': rotated DEK to generation #{}; wiped {} "
                    "sessions, {} focus blocks, {} Int8 vectors",
            vault, *m_receipt.new_key_generation, m_receipt.purged_sessions, m_receipt.purged_focus_blocks,
            m_receipt.purged_embeddings),
        deletion.time_ms));
    m_receipt.audit_entry_hash = entry.entry_hash;
    return m_has_key_of_its_own ? Result<void>() : note_key_change(db);
}

Result<void> Shredder::replace_stored_key(Connection& system)
{
    constexpr std::string_view WITH_THIS_KEY =
        "WHERE vault_id = ?1 OR (?2 AND vault_id NOT GLOB 'org:*' AND vault_id NOT GLOB 'space:*')";
    bool const is_shared = !m_has_key_of_its_own;
    TRY(system.run(fmt::format("DELETE FROM wrapped_vault_keys {}", WITH_THIS_KEY), m_vault.text(), is_shared));
    TRY(system.run(
        fmt::format("UPDATE vault_profiles SET dek_wrapped_hex = ?3, key_generation = ?4, updated_at_ms = ?5 {}",
            WITH_THIS_KEY),
        m_vault.text(), is_shared, m_new_key, *m_receipt.new_key_generation, m_storage.clock().now_ms()));
    m_key_files = TRY(forget_archive_keys(system, m_vault));
    return {};
}

// What was deleted and the old key may still stand in unused parts of them.
Result<void> Shredder::clean_files()
{
    for (std::string const& file : m_key_files)
        platform::secure_delete_file(file);
    m_storage.vector_indexes().remove_vault_index_snapshots(m_vault);
    if (m_has_key_of_its_own) {
        // Nobody can open its file any more, and a new one couldn't take its place.
        m_storage.isolated_vaults().forget_vault(m_vault);
        secure_delete_database_files(vaults_folder(m_storage.database_path()) / *isolated_vault_file_name(m_vault));
        auto const cleaned = m_storage.compact_system();
        erase_from_system_copies(m_storage);
        return cleaned;
    }
    m_storage.keys().forget_shared();
    auto const cleaned_key = m_storage.compact_system(); // one may have room for it and the other not
    auto const compacted = m_storage.compact(m_vault);
    erase_from_system_copies(m_storage);
    erase_from_copies(m_storage, m_vault);
    TRY(compacted);
    return cleaned_key;
}

} // namespace

Result<GdprPurgeReceipt> crypto_shred(Storage& storage, VaultId const& vault)
{
    return Shredder(storage, vault).run();
}

Result<std::optional<int64_t>> last_crypto_shred_ms(Connection& db)
{
    return db.first<int64_t>("SELECT purged_at_ms FROM sync_tombstones WHERE entity_id > 'vault:' "
                             "AND entity_id < 'vault;' AND entity_kind = ?1 ORDER BY purged_at_ms DESC LIMIT 1",
        SHREDDED);
}

} // namespace vembra::storage
