#include "storage/erasure/noise.h"

#include "base/text.h"
#include "storage/erasure/erasure.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

namespace {

// What the system's own files and dialogs look like. A document that has a place may be called as it likes: people have
// pages named "Search", too.
constexpr std::string_view NOISY_DOCUMENT = R"((
    LOWER(REPLACE(file_path_or_url, '\', '/')) LIKE '%/windowsapps/%'
    OR (file_path_or_url LIKE '%.svg' AND source_kind <> 'diagram')
    OR file_path_or_url LIKE '%.ico'
    OR file_path_or_url LIKE '%.exe'
    OR file_path_or_url LIKE '%.dll'
    OR (file_path_or_url LIKE '%appdata%' AND file_path_or_url LIKE '%.log')
    OR (NOT (file_path_or_url LIKE '/%' OR file_path_or_url LIKE '_:%'
             OR (file_path_or_url LIKE '%://%' AND file_path_or_url NOT LIKE 'viewport://%'))
        AND (LOWER(title) IN ('search box', 'search', 'address bar', 'properties', 'voice call', 'whatsapp',
                              'recycle bin', 'ribbon', 'project: untitled conversation')
             OR title LIKE '%- file explorer' OR file_path_or_url LIKE '%file explorer%'
             OR title LIKE 'file name:%' OR file_path_or_url LIKE 'file name:%'
             OR title LIKE 'save as%' OR file_path_or_url LIKE 'save as%'
             OR title LIKE 'windows cannot find%' OR file_path_or_url LIKE 'windows cannot find%'
             OR title LIKE 'cmd.exe%' OR file_path_or_url LIKE 'cmd.exe%'
             OR title LIKE '%./dev run%' OR file_path_or_url LIKE '%./dev run%'
             OR LOWER(artifact_id) = 'project#untitled conversation'
             OR LOWER(file_path_or_url) = 'project#untitled conversation'))))";

// Names of conversations and consoles, where a project is meant.
std::string no_project(std::string_view column)
{
    return fmt::format("(LOWER({0}) IN ('untitled conversation', 'new conversation', 'untitled', 'agent manager', "
                       "'walkthrough', 'welcome', 'get started') OR {0} LIKE 'cmd.exe%' OR {0} LIKE 'powershell.exe%')",
        column);
}

// An index that holds only the unwanted rows tells at no cost whether there are any.
struct NoiseIndex {
    std::string_view name;
    std::string_view table;
    std::string_view column;
    std::string condition;

    std::string rows() const
    {
        return fmt::format("SELECT {} FROM {} INDEXED BY {} WHERE {}", column, table, name, condition);
    }
};
NoiseIndex const NOISY_DOCUMENTS {
    "idx_noisy_documents", "document_artifacts", "artifact_id", std::string(NOISY_DOCUMENT)};
NoiseIndex const ROWS_OF_NO_PROJECT[] = {
    {"idx_sessions_of_no_project", "activity_sessions", "project_name", no_project("project_name")},
    {"idx_documents_of_no_project", "document_artifacts", "project_name", no_project("project_name")},
    {"idx_focus_blocks_of_no_project", "focus_blocks", "project_name", no_project("project_name")},
};

// What no foreign key holds together, or did not when an earlier version wrote it.
constexpr std::string_view ORPHANS[] = {
    "DELETE FROM kg_relations WHERE origin_artifact_id NOT IN (SELECT artifact_id FROM document_artifacts)",
    "UPDATE kg_relations SET origin_session_id = NULL "
    "WHERE origin_session_id NOT IN (SELECT id FROM activity_sessions)",
    "DELETE FROM kg_relations WHERE source_id NOT IN (SELECT entity_id FROM kg_entities) "
    "OR target_id NOT IN (SELECT entity_id FROM kg_entities)",
    "DELETE FROM work_actions WHERE action_kind = 'viewport_capture' "
    "AND (artifact_id NOT IN (SELECT artifact_id FROM document_artifacts) "
    "OR session_id NOT IN (SELECT id FROM activity_sessions))",
    "UPDATE work_actions SET artifact_id = NULL WHERE artifact_id NOT IN (SELECT artifact_id FROM document_artifacts)",
    "UPDATE work_actions SET session_id = NULL WHERE session_id NOT IN (SELECT id FROM activity_sessions)",
    "DELETE FROM document_chunks WHERE artifact_id NOT IN (SELECT artifact_id FROM document_artifacts)",
    "DELETE FROM document_chunks_fts_v2 WHERE rowid IN (SELECT rowid FROM document_chunks_v2 "
    "WHERE artifact_id NOT IN (SELECT artifact_id FROM document_artifacts))",
    "DELETE FROM document_chunks_v2 WHERE artifact_id NOT IN (SELECT artifact_id FROM document_artifacts)",
    "DELETE FROM session_embeddings_int8 WHERE target_kind = 'session' "
    "AND target_id NOT IN (SELECT id FROM activity_sessions)",
    "DELETE FROM session_embeddings_int8 WHERE target_kind = 'focusBlock' "
    "AND target_id NOT IN (SELECT id FROM focus_blocks)",
    "DELETE FROM session_embeddings_int8 WHERE target_kind = 'documentChunk' "
    "AND target_id NOT IN (SELECT chunk_id FROM document_chunks_v2) "
    "AND target_id NOT IN (SELECT chunk_id FROM document_chunks)",
    "DELETE FROM session_embeddings_int8 WHERE target_kind = 'decision' "
    "AND target_id NOT IN (SELECT id FROM decisions_and_notes)",
    "DELETE FROM kg_entities WHERE entity_type = 'Decision' AND entity_id LIKE 'decision:%' "
    "AND entity_id NOT IN (SELECT 'decision:' || id FROM decisions_and_notes)",
};

struct Noise {
    std::vector<std::string> documents;
    std::vector<std::string> sessions; // of this program's own windows
    bool has_no_projects = false;

    bool empty() const { return documents.empty() && sessions.empty() && !has_no_projects; }
};

Result<std::vector<std::string>> find_own_windows(Connection& db)
{
    // The index of words holds the titles in the clear, so that none has to be opened.
    std::vector<std::string> found;
    TRY(db.each("SELECT id, app_name, window_title FROM session_fts WHERE session_fts MATCH "
                "'{app_name window_title} : ^ vembra OR app_name : ^ \"vembra.exe\"'",
        [&](Row const& row) {
            std::string const program = text::lower(row.text(1));
            std::string const title = text::lower(row.text(2));
            if (program == "vembra" || program == "vembra.exe" || title == "vembra" || title.starts_with("vembra | "))
                found.emplace_back(row.text(0));
        }));
    return found;
}

Result<bool> was_searched(Connection& db)
{
    return db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE name = ?1)", NOISY_DOCUMENTS.name);
}

Result<Noise> find_noise(Connection& db)
{
    Noise noise;
    TRY(db.each(NOISY_DOCUMENTS.rows(), [&](Row const& row) { noise.documents.emplace_back(row.text(0)); }));
    noise.sessions = TRY(find_own_windows(db));
    std::string rows = fmt::format("SELECT name FROM projects WHERE {} "
                                   "UNION ALL SELECT project_name FROM project_intelligence WHERE {}",
        no_project("name"), no_project("project_name"));
    for (NoiseIndex const& index : ROWS_OF_NO_PROJECT)
        rows += " UNION ALL " + index.rows();
    noise.has_no_projects = TRY(db.one<bool>(fmt::format("SELECT EXISTS({})", rows)));
    return noise;
}

// The indexes are made last, so that they also tell that the rest is done.
Result<void> search_for_the_first_time(Connection& db)
{
    for (std::string_view orphans : ORPHANS)
        TRY(db.run(orphans));
    TRY(reconcile_artifact_chunk_counts(db));
    auto const make = [&](NoiseIndex const& index) {
        return db.execute(fmt::format("CREATE INDEX IF NOT EXISTS {} ON {} ({}) WHERE {}", index.name, index.table,
            index.column, index.condition));
    };
    for (NoiseIndex const& index : ROWS_OF_NO_PROJECT)
        TRY(make(index));
    return make(NOISY_DOCUMENTS);
}

Result<void> remove_noise(Connection& db, Noise const& noise, Deletion const& deletion)
{
    // What the user did stays, but not what was only captured there.
    Erasure erasure(db, deletion);
    TRY(erasure.choose(noise.documents));
    TRY(db.run("DELETE FROM work_actions WHERE artifact_id IN doomed AND action_kind = 'viewport_capture'"));
    TRY(erasure.erase(RecordKind::Document));
    TRY(erasure.choose(noise.sessions));
    TRY(db.run("UPDATE work_actions SET session_id = NULL WHERE session_id IN doomed "
               "AND action_kind <> 'viewport_capture'"));
    TRY(erasure.erase(RecordKind::Session));

    TRY(db.run(fmt::format("DELETE FROM project_intelligence WHERE {}", no_project("project_name"))));
    TRY(db.run(fmt::format("DELETE FROM projects WHERE {}", no_project("name"))));
    for (NoiseIndex const& of : ROWS_OF_NO_PROJECT)
        TRY(db.run(fmt::format("UPDATE {} SET project_name = NULL WHERE {}", of.table, of.condition)));
    return {};
}

} // namespace

Result<void> purge_noisy_telemetry_and_assets(Storage& storage)
{
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (vault.is_space()) // nothing comes there by itself, and it would go from the whole team
            continue;
        // Nearly every start finds nothing, and then needs no lock.
        if (!TRY(storage.read(vault, was_searched)))
            TRY(storage.write(vault, search_for_the_first_time));
        Noise const noise = TRY(storage.read(vault, find_noise));
        if (!noise.empty())
            TRY(storage.write(vault, [&](Connection& db) -> Result<void> {
                return remove_noise(db, noise, TRY(deletion_now(storage, db, "Not kept")));
            }));
    }
    return {};
}

Result<int64_t> reconcile_artifact_chunk_counts(Connection& db)
{
    return db.run(R"(UPDATE document_artifacts SET chunk_count = found.chunks FROM (
            SELECT artifact_id, MAX(chunks) AS chunks FROM (
                SELECT artifact_id, COUNT(*) AS chunks FROM document_chunks_v2 GROUP BY artifact_id
                UNION ALL SELECT artifact_id, COUNT(*) FROM document_chunks GROUP BY artifact_id)
            GROUP BY artifact_id) AS found
        WHERE found.artifact_id = document_artifacts.artifact_id AND chunk_count <> found.chunks)");
}

Result<void> encrypt_plaintext_project_metadata(Storage& storage)
{
    struct Plain {
        std::string id;
        VaultId vault;
        std::string metadata;
    };
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        std::vector<Plain> projects;
        TRY(storage.read(vault, [&](Connection& db) {
            return db.each("SELECT id, vault_id, neural_metadata_json FROM projects "
                           "WHERE TRIM(neural_metadata_json) <> '' AND neural_metadata_json NOT LIKE 'enc:v1:%'",
                [&](Row const& row) {
                    projects.push_back({row.get<std::string>(0), VaultId(row.text(1)), row.get<std::string>(2)});
                });
        }));
        for (Plain const& project : projects) {
            // A vault that is locked now is served by a later start.
            auto const cipher = storage.cipher(project.vault);
            auto const sealed = cipher ? cipher->seal(project.id, project.metadata) : Failure(cipher.error());
            if (sealed)
                TRY(storage.write(vault, [&](Connection& db) {
                    return db.run("UPDATE projects SET neural_metadata_json = ?1 WHERE id = ?2 "
                                  "AND neural_metadata_json = ?3",
                        *sealed, project.id, project.metadata);
                }));
        }
    }
    return {};
}

} // namespace vembra::storage
