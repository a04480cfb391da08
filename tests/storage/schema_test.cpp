#include "storage/databases/schema.h"

#include "base/text.h"
#include "storage/databases/care.h"
#include "storage/databases/full_text.h"
#include "storage/documents/documents.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <map>

using namespace vembra;
using namespace vembra::storage;
namespace fs = std::filesystem;

// What other versions of Vembra and the stored data itself rely on, by kind.
static constexpr std::pair<char const*, char const*> OBJECTS[] = {
    {"table",
        "schema_migrations daemon_kv_settings vault_profiles projects project_intelligence activity_sessions "
        "focus_blocks "
        "session_embeddings_int8 sync_oplog sync_cursors sync_outbound_cursors sync_segment_quarantine sync_tombstones "
        "compliance_audit_log local_enterprise_state local_legal_holds saml_assertion_replay consent_records "
        "decisions_and_notes privacy_rules daemon_metrics auth_accounts email_verification_challenges "
        "org_policy_manifests wrapped_vault_keys document_artifacts document_chunks work_actions chat_threads "
        "chat_messages document_chunks_v2 kg_entities kg_relations semantic_facts procedural_memories meetings "
        "meeting_utterances meeting_action_items connector_sync_state "
        "session_fts document_chunks_fts document_chunks_fts_v2 meeting_utterances_fts meeting_notes_fts"},
    {"index",
        "idx_sessions_time idx_sessions_vault_time idx_sessions_project idx_sessions_app idx_sessions_git_branch "
        "idx_sessions_focus_block idx_focus_blocks_vault_time idx_focus_blocks_project idx_embeddings_vault_time "
        "idx_session_embeddings_vault_created idx_work_actions_vault_time idx_work_actions_session "
        "idx_doc_artifacts_vault_time idx_doc_artifacts_blake3 idx_doc_artifacts_path idx_doc_chunks_artifact "
        "idx_doc_chunks_vault idx_doc_chunks_v2_vault_time idx_doc_chunks_v2_artifact idx_chat_threads_vault "
        "idx_chat_messages_thread idx_chat_messages_vault idx_decisions_vault_hlc idx_decisions_vault_time "
        "idx_decisions_project idx_kg_entities_vault_hlc idx_kg_entities_vault_name_hmac idx_kg_entities_type "
        "idx_kg_relations_active_src idx_kg_relations_active_tgt idx_kg_relations_type "
        "idx_semantic_facts_vault_subj_pred idx_semantic_facts_vault_valid idx_procedural_memories_vault_trigger "
        "idx_meetings_vault_started idx_utterances_meeting idx_action_items_vault_status idx_oplog_vault_hlc "
        "idx_tombstones_vault_hlc idx_audit_vault_seq idx_legal_holds_vault_active idx_saml_assertion_replay_exp "
        "idx_auth_accounts_provider_email idx_email_challenges_email"},
    {"trigger", "document_chunks_ai document_chunks_ad document_chunks_au"},
};

TEST(Schema, every_table_and_index_exists_in_every_file)
{
    test::TemporaryStorage storage;
    auto check = [](Connection& db) -> Result<void> {
        for (auto const& [kind, names] : OBJECTS) {
            for (std::string_view name : text::words(names))
                EXPECT_TRUE(TRY(db.one<bool>(
                    "SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE type = ?1 AND name = ?2)", kind, name)))
                    << name;
        }
        return {};
    };
    ASSERT_TRUE(storage->read_system(check));
    ASSERT_TRUE(storage->read(VaultId(), check));
    ASSERT_TRUE(storage->write(VaultId("org:acme"), check));
}

// Deleting a record looks for all that refers to it, and a purge deletes thousands. Projects are few.
TEST(Schema, references_to_records_have_an_index)
{
    test::TemporaryStorage storage;
    auto const without = storage->read(VaultId(), [](Connection& db) {
        return db.one<std::string>(R"(SELECT COALESCE(GROUP_CONCAT(t.name || '.' || f."from"), '')
            FROM sqlite_master t, pragma_foreign_key_list(t.name) f
            WHERE t.type = 'table' AND f."table" <> 'projects' AND NOT EXISTS
                (SELECT 1 FROM pragma_index_list(t.name) i, pragma_index_info(i.name) c
                WHERE c.seqno = 0 AND c.name = f."from"))");
    });
    EXPECT_EQ(without.value(), "");
}

TEST(Schema, holds_its_rows_to_their_rules)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) {
        return db.execute(R"(
            INSERT INTO projects (id, name, created_at) VALUES ('p', 'Mast', 1);
            INSERT INTO activity_sessions (id, app_name, app_category, window_title, project_id, start_time, end_time)
                VALUES ('s', 'a', 'General', 't', 'p', 1, 2);
            INSERT INTO work_actions (action_id, session_id, action_kind, summary, timestamp_ms, hlc_timestamp)
                VALUES ('w', 's', 'git_diff', '', 1, '');
            INSERT INTO kg_entities (entity_id, canonical_name, canonical_name_hmac, entity_type, created_at_ms,
                updated_at_ms) VALUES ('e', 'n', 'h', 'Document', 1, 1);
        )");
    }));
    struct {
        char const* statement;
        bool allowed;
    } const cases[] = {
        {"INSERT INTO projects (id, name, created_at) VALUES ('q', 'Mast', 1)", false},
        {"INSERT INTO projects (id, vault_id, name, created_at) VALUES ('q', 'notes', 'Mast', 1)", true},
        {"INSERT INTO kg_entities SELECT 'f', vault_id, 'n', 'h', entity_type, '', NULL, 1, 1, '' FROM kg_entities",
            false},
        {"INSERT INTO kg_entities SELECT 'f', vault_id, 'n', NULL, entity_type, '', NULL, 1, 1, '' FROM kg_entities",
            true},
        {"INSERT INTO meetings (id, vault_id, title, started_at_ms, capture_mode, asr_model, hlc_timestamp) "
         "VALUES ('m', 'personal', '', 1, 'tape', '', '')",
            false},
        {"INSERT INTO meetings (id, vault_id, title, started_at_ms, capture_mode, asr_model, hlc_timestamp, "
         "raw_audio_persisted) VALUES ('m', 'personal', '', 1, 'mic_only', '', '', 1)",
            false},
        {"DELETE FROM projects WHERE id = 'p'", true},
    };
    for (auto const& [statement, allowed] : cases) {
        auto const done = storage->write(VaultId(), [&](Connection& db) { return db.execute(statement); });
        EXPECT_EQ(done.has_value(), allowed) << statement;
    }
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) -> Result<void> {
        EXPECT_TRUE(TRY(db.one<bool>("SELECT project_id IS NULL FROM activity_sessions")));
        TRY(db.execute("DELETE FROM activity_sessions"));
        EXPECT_EQ(TRY(db.one<int>("SELECT count(*) FROM work_actions")), 0);
        return {};
    }));
}

static std::map<std::string, std::string> files_in(fs::path const& folder)
{
    std::map<std::string, std::string> files;
    for (auto const& entry : fs::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file())
            continue;
        std::ifstream file(entry.path(), std::ios::binary);
        files[entry.path().string()] = {std::istreambuf_iterator<char>(file), {}};
    }
    return files;
}

TEST(Schema, opening_twice_changes_nothing)
{
    test::TemporaryHome home;
    StorageOptions const options {.database = home.path() / "data" / "work.db"};
    ASSERT_TRUE(Storage::open(options));
    auto const first = files_in(home.path());
    ASSERT_TRUE(Storage::open(options));
    EXPECT_TRUE(files_in(home.path()) == first);
    EXPECT_TRUE(first.contains((home.path() / "data" / "work.vaults" / "personal.db").string()));
}

TEST(Schema, what_an_older_program_left_out_is_added)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) {
        return db.execute("DROP TABLE meetings; DROP INDEX idx_sessions_time; "
                          "INSERT INTO projects (id, name, created_at) VALUES ('p', 'Mast', 1)");
    }));
    storage.reopen();
    EXPECT_EQ(storage
                  ->read(VaultId(),
                      [](Connection& db) {
                          return db.one<int>(
                              "SELECT (SELECT count(*) FROM projects) + (SELECT count(*) FROM sqlite_master "
                              "WHERE name IN ('meetings', 'idx_sessions_time'))");
                      })
                  .value(),
        3);
}

TEST(Schema, an_older_index_is_filled_into_one_that_finds_the_last_word_of_a_sentence)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(save_document(
        *storage, test::artifact("doc", "Harbour"), {test::chunk("doc", 0, "The ferry leaves from pier four.")}));
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) {
        return db.execute(R"(DROP TRIGGER document_artifacts_renamed; DROP TABLE document_words;
            CREATE VIRTUAL TABLE old USING fts5(raw_text, contextual_text, section_heading,
                tokenize="unicode61 remove_diacritics 2 tokenchars '+#._-'");
            INSERT INTO old (rowid, raw_text) SELECT rowid, contextual_text FROM document_chunks_v2;
            DROP TABLE document_chunks_fts_v2;
            ALTER TABLE old RENAME TO document_chunks_fts_v2)");
    }));
    storage.reopen();
    EXPECT_EQ(storage
                  ->read(VaultId(),
                      [](Connection& db) {
                          return db.one<int>("SELECT COUNT(*) FROM document_chunks_fts_v2 "
                                             "WHERE document_chunks_fts_v2 MATCH 'four AND title : harbour'");
                      })
                  .value(),
        1);
}

TEST(Schema, an_index_loses_its_second_copy_of_the_texts_and_still_finds_them)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) {
        return db.execute(R"(DROP TRIGGER document_artifacts_renamed; DROP TABLE document_chunks_fts_v2;
            CREATE VIRTUAL TABLE document_chunks_fts_v2 USING fts5(
                title, path, section_heading, raw_text, contextual_text UNINDEXED,
                tokenize="unicode61 remove_diacritics 2 tokenchars '+#'");
            CREATE TRIGGER document_artifacts_renamed AFTER UPDATE OF title, file_path_or_url ON document_artifacts
            WHEN old.title <> new.title OR old.file_path_or_url <> new.file_path_or_url BEGIN
                UPDATE document_chunks_fts_v2 SET title = new.title, path = new.file_path_or_url
                WHERE rowid IN (SELECT rowid FROM document_chunks_v2 WHERE artifact_id = new.artifact_id);
            END)");
    }));
    DocumentArtifact document = test::artifact("doc", "Harbour");
    ASSERT_TRUE(save_document(*storage, document, {test::chunk("doc", 0, "The ferry leaves from pier four.")}));
    auto const found = [&](char const* words) {
        return storage
            ->read(VaultId(),
                [&](Connection& db) {
                    return db.one<int>(
                        "SELECT COUNT(*) FROM document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH ?1", words);
                })
            .value();
    };
    look_after_databases(*storage);
    EXPECT_EQ(found("ferry AND title : harbour"), 1);
    document.title = "Quay";
    ASSERT_TRUE(save_document_artifact(*storage, document));
    EXPECT_EQ(found("ferry AND title : quay"), 1);
    EXPECT_EQ(found("harbour"), 0);
    EXPECT_FALSE(storage->read(
        VaultId(), [](Connection& db) { return db.one<int>("SELECT 1 FROM document_chunks_fts_v2_content"); }));
}

TEST(Schema, a_file_read_without_its_key_is_noise)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) {
        return db.run("INSERT INTO projects (id, name, created_at) VALUES ('p', 'lighthouse', 1)");
    }));
    fs::path const personal = storage.database_path().parent_path() / "vaults" / "personal.db";
    size_t written = 0;
    for (auto const& [name, content] : files_in(personal.parent_path())) {
        if (name.ends_with("-shm"))
            continue;
        written += content.size();
        for (char const* clear : {"SQLite format 3", "lighthouse", "CREATE TABLE", "activity_sessions"})
            EXPECT_FALSE(text::contains(content, clear)) << clear << " in " << name;
    }
    EXPECT_GT(written, 100'000u);
    auto const without_key = Connection::open(personal.string()).value();
    EXPECT_EQ(without_key->one<int>("SELECT count(*) FROM sqlite_master").error().code, ErrorCode::Unreadable);
}

// The engine keeps them when a write was larger than all that stood there before.
TEST(Schema, deleted_words_leave_a_young_index_too)
{
    test::TemporaryStorage storage;
    auto const write = [&](int64_t row, std::string const& word, int count) {
        std::string title = word;
        for (int i = 0; i < count; ++i)
            title += fmt::format(" {}w{}", word, i);
        ASSERT_TRUE(storage->write({}, [&](Connection& db) {
            return db.run("INSERT INTO session_fts (rowid, window_title) VALUES (?1, ?2)", row, title);
        }));
    };
    auto const index_holds = [&](std::string_view word) {
        return storage
            ->read({},
                [&](Connection& db) {
                    return db.one<bool>(
                        "SELECT EXISTS(SELECT 1 FROM session_fts_data WHERE instr(block, CAST(?1 AS BLOB)))", word);
                })
            .value();
    };
    write(1, "wren", 2000);
    for (int64_t const row : {2, 3}) {
        write(row, "owl", 0);
        ASSERT_TRUE(merge_full_text(*storage, {}));
    }
    write(5, "heron", 6000);
    write(4, "quagga", 0);
    EXPECT_TRUE(index_holds("quagga"));
    ASSERT_TRUE(storage->write({}, [](Connection& db) { return db.run("DELETE FROM session_fts WHERE rowid = 4"); }));
    ASSERT_TRUE(merge_full_text(*storage, {}));
    EXPECT_FALSE(index_holds("quagga"));
    EXPECT_TRUE(index_holds("heron"));
}

// The full-text tables find their rows by the engine's own row numbers, which compacting a file keeps only for tables
// that have an index.
TEST(Schema, full_text_still_finds_its_rows_after_the_file_is_compacted)
{
    test::TemporaryStorage storage;
    auto fill = [](Connection& db) -> Result<void> {
        TRY(db.execute("INSERT INTO document_artifacts (artifact_id, source_kind, title, file_path_or_url, "
                       "content_blake3, byte_len, chunk_count, first_seen_ms, last_accessed_ms, hlc_timestamp, "
                       "origin_device_id) VALUES ('a', '', '', '', '', 0, 0, 0, 0, '', '')"));
        for (int i = 0; i < 200; ++i) {
            std::string const word = "word" + std::to_string(i);
            TRY(db.run("INSERT INTO activity_sessions (id, app_name, app_category, window_title, start_time, end_time) "
                       "VALUES (?1, '', '', '', 0, 0)",
                word));
            TRY(db.run("INSERT INTO session_fts (rowid, id, window_title) "
                       "SELECT rowid, id, id FROM activity_sessions WHERE id = ?1",
                word));
            TRY(db.run("INSERT INTO document_chunks (chunk_id, artifact_id, chunk_index, text_content, text_blake3, "
                       "created_at_ms) VALUES (?1, 'a', 0, ?1, '', 0)",
                word));
            TRY(db.run("INSERT INTO document_chunks_v2 (chunk_id, artifact_id, chunk_index, raw_text, contextual_text, "
                       "byte_start, byte_end, embedding_int8, created_at_ms, hlc_timestamp) "
                       "VALUES (?1, 'a', 0, '', '', 0, 0, x'', 0, '')",
                word));
            TRY(db.run("INSERT INTO document_chunks_fts_v2 (rowid, raw_text) "
                       "SELECT rowid, chunk_id FROM document_chunks_v2 WHERE chunk_id = ?1",
                word));
        }
        for (char const* table : {"activity_sessions", "document_chunks", "document_chunks_v2"})
            TRY(db.execute("DELETE FROM " + std::string(table) + " WHERE rowid < 150 AND rowid % 3 > 0"));
        return {};
    };
    ASSERT_TRUE(storage->write(VaultId(), fill));
    ASSERT_TRUE(storage->compact({}));

    struct {
        char const* table;
        char const* id;
        char const* full_text;
    } const cases[] = {
        {"activity_sessions", "id", "session_fts"},
        {"document_chunks", "chunk_id", "document_chunks_fts"},
        {"document_chunks_v2", "chunk_id", "document_chunks_fts_v2"},
    };
    for (auto const& [table, id, full_text] : cases) {
        std::string const found = fmt::format(
            "SELECT t.{1} FROM {2} f JOIN {0} t ON t.rowid = f.rowid WHERE {2} MATCH 'word180'", table, id, full_text);
        EXPECT_EQ(
            storage->read(VaultId(), [&](Connection& db) { return db.one<std::string>(found); }).value(), "word180")
            << full_text;
    }
}
