#include "storage/databases/upgrades/earlier_schemas.h"

#include "base/text.h"
#include "storage/databases/connection.h"
#include "storage/databases/schema.h"

#include <algorithm>
#include <fmt/format.h>
#include <sqlite3.h>
#include <vector>

namespace vembra::storage {

namespace {
constexpr char VAULT[] = "TEXT NOT NULL DEFAULT 'personal'";

struct LaterColumns {
    char const* table;
    char const* names;
    char const* declaration = "TEXT";
};
constexpr LaterColumns LATER_COLUMNS[] = {
    {"activity_sessions", "vault_id", VAULT},
    {"activity_sessions", "app_category", "TEXT NOT NULL DEFAULT 'Other'"},
    {"activity_sessions", "project_name file_path url_domain browser_url workspace_path git_branch git_commit_hash"},
    {"activity_sessions", "staged_commit_message programming_language origin_device_id hlc_timestamp focus_block_id"},
    {"projects", "vault_id", VAULT},
    {"projects", "updated_at", "INTEGER NOT NULL DEFAULT 0"},
    {"projects", "last_branch origin_device_id hlc_timestamp neural_metadata_json"},
    {"project_intelligence", "architecture_summary technologies_json key_modules_json"},
    {"document_artifacts", "metadata_json app_name source_path"},
    {"document_chunks", "vault_id", VAULT},
    {"document_chunks_v2", "app_name source_path"},
    {"work_actions", "vault_id", VAULT},
    {"work_actions", "diff_patch"},
    {"decisions_and_notes", "vault_id", VAULT},
    {"decisions_and_notes", "title content", "TEXT NOT NULL DEFAULT ''"},
    {"decisions_and_notes", "category", "TEXT NOT NULL DEFAULT 'decision'"},
    {"decisions_and_notes", "tags_json", "TEXT NOT NULL DEFAULT '[]'"},
    {"decisions_and_notes", "updated_at", "INTEGER NOT NULL DEFAULT 0"},
    {"decisions_and_notes", "project_name updated_at_hlc"},
    {"chat_threads", "archived", "INTEGER NOT NULL DEFAULT 0"},
    {"kg_entities", "updated_at_hlc canonical_name_hmac"},
    {"semantic_facts", "subject_hmac predicate_hmac"},
    {"procedural_memories", "trigger_hmac"},
};

// They are made again in their present form, and the next upkeep fills those that are empty.
constexpr char DROP_INDEXES[] = R"(
    DROP TRIGGER IF EXISTS activity_sessions_ai; DROP TRIGGER IF EXISTS activity_sessions_ad;
    DROP TRIGGER IF EXISTS activity_sessions_au; DROP TABLE IF EXISTS session_fts;
    DROP TRIGGER IF EXISTS document_chunks_ai; DROP TRIGGER IF EXISTS document_chunks_ad;
    DROP TRIGGER IF EXISTS document_chunks_au; DROP TABLE IF EXISTS document_chunks_fts;
    DROP TRIGGER IF EXISTS trg_doc_chunks_v2_ai; DROP TRIGGER IF EXISTS trg_doc_chunks_v2_ad;
    DROP TRIGGER IF EXISTS trg_doc_chunks_v2_au; DROP TABLE IF EXISTS document_chunks_fts_v2;
    DROP INDEX IF EXISTS idx_kg_entities_vault_name; DROP INDEX IF EXISTS idx_semantic_facts_vault_subj_pred;
    DROP INDEX IF EXISTS idx_procedural_memories_vault_trigger;
)";

// Tables whose names were once unique among all vaults. What tells that is the index, whatever version the file names.
struct PerVaultTable {
    char const* table;
    char const* unique;
    char const* own_number = ""; // a column that counts anew
};
constexpr PerVaultTable PER_VAULT_TABLES[] = {
    {"projects", "vault_id,name"},
    {"project_intelligence", "vault_id,project_name"},
    {"compliance_audit_log", "vault_id,seq", "id"},
};

Result<bool> exists(Connection& db, std::string_view table)
{
    return db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?1)", table);
}

std::string definition_of(std::string_view table, std::string_view other_name)
{
    std::string const start = fmt::format("CREATE TABLE IF NOT EXISTS {} (", table);
    std::string_view const script = SCHEMA_SCRIPT;
    size_t const begin = script.find(start) + start.size();
    return fmt::format("CREATE TABLE {} ({};", other_name, script.substr(begin, script.find(';', begin) - begin));
}

std::string value_of(std::string const& column)
{
    constexpr char VAULT_OF_ROW[] = "COALESCE(NULLIF(TRIM(vault_id), ''), 'personal')";
    if (column == "vault_id")
        return VAULT_OF_ROW;
    if (column == "seq") // each vault has a chain of its own now
        return fmt::format("ROW_NUMBER() OVER (PARTITION BY {} ORDER BY seq)", VAULT_OF_ROW);
    return column;
}

Result<void> make_unique_per_vault(Connection& db, PerVaultTable const& table)
{
    bool const is_current = TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM pragma_index_list(?1) l WHERE l.\"unique\" "
                                             "AND (SELECT group_concat(name) FROM pragma_index_info(l.name)) = ?2)",
        table.table, table.unique));
    if (is_current || !TRY(exists(db, table.table)))
        return {};
    std::string const rebuilt = std::string(table.table) + "_v12";
    TRY(db.execute(fmt::format("DROP TABLE IF EXISTS {}", rebuilt)));
    TRY(db.execute(definition_of(table.table, rebuilt)));
    std::vector<std::string> columns; // that both have
    std::vector<std::string> values;
    TRY(db.each(
        "SELECT name FROM pragma_table_info(?1) WHERE name <> ?2 AND name IN (SELECT name FROM pragma_table_info(?3))",
        [&](Row const& row) { values.push_back(value_of(columns.emplace_back(row.text(0)))); }, table.table,
        table.own_number, rebuilt));
    return db.execute(fmt::format("INSERT OR IGNORE INTO {0} ({1}) SELECT {2} FROM {3}; DROP TABLE {3}; "
                                  "ALTER TABLE {0} RENAME TO {3}",
        rebuilt, text::join(columns, ", "), text::join(values, ", "), table.table));
}

constexpr char STAMPS[] = R"(
    UPDATE kg_entities SET updated_at_hlc = printf('%012x:0000:00000000', updated_at_ms) WHERE updated_at_hlc IS NULL;
    UPDATE decisions_and_notes SET updated_at_hlc = printf('%012x:0000:00000000',
        CASE WHEN updated_at = 0 THEN created_at ELSE updated_at END) WHERE updated_at_hlc IS NULL;
)";

// Passages as they were before they told their context.
constexpr char CONTEXT_OF_PASSAGES[] = R"(
    INSERT OR IGNORE INTO document_chunks_v2 (chunk_id, artifact_id, vault_id, chunk_index, raw_text, contextual_text,
        section_heading, byte_start, byte_end, page_number, embedding_int8, created_at_ms, hlc_timestamp)
    SELECT c.chunk_id, c.artifact_id, c.vault_id, c.chunk_index, c.text_content,
        '[Document: ' || COALESCE(a.title, 'Document') || ' | Source: ' || COALESCE(a.file_path_or_url, '-') || ']'
            || char(10) || c.text_content,
        c.locator_label, 0, length(c.text_content), NULL,
        COALESCE((SELECT vec_int8 FROM session_embeddings_int8 e WHERE e.target_id = c.chunk_id), zeroblob(384)),
        c.created_at_ms, COALESCE(a.hlc_timestamp, '')
    FROM document_chunks c LEFT JOIN document_artifacts a ON a.artifact_id = c.artifact_id;
)";

// One entity for each name, because names are unique within a vault and a type.
constexpr char KNOWLEDGE_GRAPH[] = R"(
    INSERT OR IGNORE INTO kg_entities (entity_id, vault_id, canonical_name, entity_type, summary, created_at_ms,
        updated_at_ms, updated_at_hlc)
    SELECT 'doc:' || artifact_id, vault_id, title, 'Document', 'Document: ' || file_path_or_url, first_seen_ms,
        max(last_accessed_ms), printf('%012x:0000:00000000', last_accessed_ms)
    FROM document_artifacts GROUP BY vault_id, lower(trim(title));
    INSERT OR IGNORE INTO kg_entities (entity_id, vault_id, canonical_name, entity_type, summary, created_at_ms,
        updated_at_ms, updated_at_hlc)
    SELECT 'proj:' || id, vault_id, name, 'Project', 'Project repository: ' || COALESCE(root_path, ''), created_at,
        max(updated_at), printf('%012x:0000:00000000', updated_at)
    FROM projects GROUP BY vault_id, lower(trim(name));
    INSERT OR IGNORE INTO kg_relations (relation_id, vault_id, source_id, target_id, relation_type, weight, valid_from,
        origin_artifact_id, hlc_timestamp)
    SELECT 'rel:proj_art:' || p.id || ':' || a.artifact_id, a.vault_id, 'proj:' || p.id, 'doc:' || a.artifact_id,
        'CONTAINS_ARTIFACT', 1.0, a.first_seen_ms, a.artifact_id, COALESCE(a.hlc_timestamp, '')
    FROM document_artifacts a JOIN projects p ON p.name = a.project_name AND p.vault_id = a.vault_id
    WHERE a.project_name <> '' AND EXISTS (SELECT 1 FROM kg_entities WHERE entity_id = 'proj:' || p.id)
        AND EXISTS (SELECT 1 FROM kg_entities WHERE entity_id = 'doc:' || a.artifact_id);
)";
} // namespace

bool lacks_later_columns(Connection& db)
{
    return std::ranges::any_of(LATER_COLUMNS, [&](LaterColumns const& later) {
        return std::ranges::any_of(text::words(later.names), [&](std::string_view name) {
            return sqlite3_table_column_metadata(db.handle(), "main", later.table, std::string(name).c_str(), nullptr,
                       nullptr, nullptr, nullptr, nullptr)
                != SQLITE_OK;
        });
    });
}

Result<void> add_later_columns(Connection& db)
{
    for (LaterColumns const& later : LATER_COLUMNS) {
        for (std::string_view name : text::words(later.names))
            TRY(add_column_if_missing(db, later.table, name, later.declaration));
    }
    return {};
}

Result<std::optional<EarlierSchema>> EarlierSchema::of(Connection& db)
{
    EarlierSchema earlier;
    if (TRY(exists(db, "schema_migrations")))
        earlier.m_version = TRY(db.one<int>("SELECT COALESCE(MAX(version), 0) FROM schema_migrations"));
    bool const has_rows = TRY(exists(db, "activity_sessions"));
    return has_rows && earlier.m_version < SCHEMA_VERSION ? std::optional(earlier) : std::nullopt;
}

Result<void> EarlierSchema::before_script(Connection& db) const
{
    TRY(db.execute(DROP_INDEXES));
    for (PerVaultTable const& table : PER_VAULT_TABLES)
        TRY(make_unique_per_vault(db, table));
    return {};
}

Result<void> EarlierSchema::after_script(Connection& db) const
{
    TRY(db.execute(STAMPS));
    if (m_version < 6)
        TRY(db.execute(CONTEXT_OF_PASSAGES));
    if (m_version <= 6)
        TRY(db.execute(KNOWLEDGE_GRAPH));
    return db.execute("INSERT INTO document_chunks_fts (document_chunks_fts) VALUES ('rebuild')");
}

} // namespace vembra::storage
