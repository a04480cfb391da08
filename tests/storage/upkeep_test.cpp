#include "storage/databases/upkeep.h"

#include "crypto/hash.h"
#include "crypto/labels.h"
#include "records/graph.h"
#include "records/record.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/search/chunk_search.h"
#include "storage/vaults/vault_keys.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

class Upkeep : public testing::Test {
protected:
    std::string all(std::string_view sql)
    {
        std::string found;
        EXPECT_TRUE(storage->read({}, [&](Connection& db) {
            return db.each(sql, [&](Row const& row) { found += std::string(row.text(0)) + "\n"; });
        }));
        return found;
    }
    void run(std::string const& sql)
    {
        auto const done = storage->write({}, [&](Connection& db) { return db.execute(sql); });
        ASSERT_TRUE(done) << done.error().message;
    }

    test::TemporaryStorage storage;
};

// Until then the files hold what was deleted or replaced last, such as a key.
TEST_F(Upkeep, the_logs_of_a_killed_program_are_written_to_their_files)
{
    namespace fs = std::filesystem;
    run("INSERT INTO projects (id, name, created_at) VALUES ('p', 'Plan', 1)");
    ASSERT_TRUE(set_setting(*storage, "plan", "B"));
    fs::path const killed = storage.home() / "killed";
    fs::copy(storage.database_path().parent_path(), killed, fs::copy_options::recursive);
    fs::path const logs[] = {killed / "vembra_workstream.db-wal", killed / "vaults/personal.db-wal"};
    for (fs::path const& log : logs)
        EXPECT_GT(fs::file_size(log), 0U) << log;
    auto const next = Storage::open({.database = killed / "vembra_workstream.db"}).value();
    for (fs::path const& log : logs)
        EXPECT_EQ(fs::file_size(log), 0U) << log;
}

TEST_F(Upkeep, documents_that_are_dialogs_or_system_files_go)
{
    struct Case {
        std::string title, path;
        bool stays;
        records::DocumentSourceKind kind = records::DocumentSourceKind::PlainText;
    };
    std::vector<Case> const cases {
        {"SEARCH", "Search", false},
        {"Search", "/home/ann/search.html", true},
        {"Save as many as you can", "https://example.org/save", true},
        {"Save As", "viewport://save as", false},
        {"Notes - File Explorer", "Notes", false},
        {"setup", "C:\\Downloads\\Setup.EXE", false},
        {"logo", "/home/ann/logo.svg", false},
        {"Plan", "/home/ann/plan.svg", true, records::DocumentSourceKind::Diagram},
        {"log", "C:\\Users\\ann\\AppData\\x.log", false},
        {"log", "/var/log/x.log", true},
        {"Calculator", "C:\\Program Files\\WindowsApps\\calc.txt", false},
        {"About windowsapps", "/home/ann/windowsapps.md", true},
    };
    for (size_t i = 0; i < cases.size(); ++i) {
        DocumentArtifact document = test::artifact(fmt::format("doc_{}", i), cases[i].title);
        document.file_path_or_url = cases[i].path;
        document.source_kind = cases[i].kind;
        ASSERT_TRUE(save_document(*storage, document, {test::chunk(document.artifact_id, 0, "words")}));
        for (auto const kind : {records::WorkActionKind::EditedFile, records::WorkActionKind::ViewportCapture})
            ASSERT_TRUE(insert_work_action(*storage,
                {.action_id = fmt::format("{} {}", i, int(kind)),
                    .artifact_id = document.artifact_id,
                    .action_kind = kind}));
    }
    storage.reopen();
    for (size_t i = 0; i < cases.size(); ++i) {
        std::string const id = fmt::format("doc_{}", i);
        auto const rows = [&](std::string const& from) { return all("SELECT COUNT(*) FROM " + from); };
        std::string const one = cases[i].stays ? "1\n" : "0\n";
        SCOPED_TRACE(cases[i].path);
        EXPECT_EQ(rows("document_artifacts WHERE artifact_id = '" + id + "'"), one);
        EXPECT_EQ(rows("document_chunks_v2 WHERE artifact_id = '" + id + "'"), one);
        EXPECT_EQ(rows(fmt::format("work_actions WHERE action_id = '{} 3'", i)), one);
        EXPECT_EQ(rows(fmt::format("work_actions WHERE action_id = '{} 1'", i)), "1\n");
    }
}

TEST_F(Upkeep, windows_of_this_program_go)
{
    struct Case {
        std::string app, title;
        bool stays;
    };
    std::vector<Case> const cases {{"Vembra.EXE", "x", false}, {"vembra-mcp.exe", "x", true},
        {"chrome", "VEMBRA", false}, {"chrome", "Vembra | Today", false}, {"chrome", "vembra is good", true},
        {"vembra", "y", false}};
    for (size_t i = 0; i < cases.size(); ++i) {
        std::string const id = std::to_string(i);
        ASSERT_TRUE(
            save_activity_session(*storage, {.id = id, .app_name = cases[i].app, .window_title = cases[i].title}));
        ASSERT_TRUE(insert_work_action(*storage, {.action_id = id, .session_id = id}));
    }
    storage.reopen();
    for (size_t i = 0; i < cases.size(); ++i)
        EXPECT_EQ(all(fmt::format("SELECT COUNT(*) FROM activity_sessions WHERE id = '{}'", i)),
            cases[i].stays ? "1\n" : "0\n")
            << cases[i].title;
    EXPECT_EQ(all("SELECT COUNT(*) FROM work_actions"), "6\n"); // what was done stays
}

TEST_F(Upkeep, names_of_conversations_are_no_projects)
{
    for (std::string const name : {"Untitled", "Untitled plans", "PowerShell.exe - build", "Harbour"}) {
        ASSERT_TRUE(save_activity_session(
            *storage, {.id = name, .app_name = "Editor", .window_title = "x", .project_name = name}));
        run("INSERT OR IGNORE INTO projects (id, name, created_at) VALUES ('" + name + "', '" + name + "', 1)");
    }
    storage.reopen();
    EXPECT_EQ(all("SELECT name FROM projects ORDER BY name"), "Harbour\nUntitled plans\n");
    EXPECT_EQ(all("SELECT project_name FROM activity_sessions WHERE project_name IS NOT NULL ORDER BY project_name"),
        "Harbour\nUntitled plans\n");
}

TEST_F(Upkeep, what_an_earlier_version_wrote_in_the_clear_is_sealed)
{
    ASSERT_TRUE(save_activity_session(*storage, {.id = "s1", .app_name = "Editor", .window_title = "x"}));
    auto const entry = [](int64_t seq, std::string previous) {
        AuditEntry made {seq, 1000, "personal", "EVENT", "what happened", std::move(previous), {}};
        crypto::Blake3 hasher;
        auto const add = [&](std::string_view text) { hasher.update(text); };
        auto const number = [&](uint64_t value) {
            std::string bytes(8, 0);
            for (char& byte : bytes) {
                byte = char(value);
                value >>= 8;
            }
            add("|" + bytes);
        };
        add(crypto::labels::UNKEYED_AUDIT_CHAIN);
        add("|" + made.prev_hash);
        number(uint64_t(seq));
        number(1000);
        for (std::string const& text : {made.vault_id, made.event_type, made.summary}) {
            number(text.size());
            add(text);
        }
        made.entry_hash = hex_encode(hasher.finish());
        return made;
    };
    auto const first = entry(1, std::string(64, '0'));
    auto const second = entry(2, first.entry_hash);
    run("DELETE FROM compliance_audit_log; DELETE FROM daemon_kv_settings WHERE setting_key = 'all_rows_sealed';"
        "UPDATE activity_sessions SET window_title = 'Budget', file_path = '/home/ann/budget';"
        "INSERT INTO kg_entities (entity_id, canonical_name, entity_type, created_at_ms, updated_at_ms) "
        "VALUES ('e1', 'Harbour', 'Place', 1, 1)");
    for (auto const& made : {first, second})
        ASSERT_TRUE(storage->write({}, [&](Connection& db) {
            return db.run("INSERT INTO compliance_audit_log (seq, timestamp_ms, vault_id, event_type, summary, "
                          "prev_hash, entry_hash) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
                made.seq, made.timestamp_ms, made.vault_id, made.event_type, made.summary, made.prev_hash,
                made.entry_hash);
        }));
    storage.reopen();

    EXPECT_EQ(
        all("SELECT 1 FROM activity_sessions WHERE window_title LIKE 'enc:v1:%' AND file_path LIKE 'enc:v1:%'"), "1\n");
    auto const read = storage->read({}, [](Connection& db, ColumnCipher const& cipher) -> Result<std::string> {
        auto const session = TRY(load_by_ids<records::ActivitySession>(db, cipher, std::vector<std::string> {"s1"}));
        auto const entity = TRY(load_first<records::KgEntity>(db, &cipher, "WHERE canonical_name_hmac = ?1",
            cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, "harbour")));
        return session.at(0).window_title + " " + entity.value().canonical_name;
    });
    EXPECT_EQ(read.value(), "Budget Harbour");
    SecretBytes const key = storage->audit_key({}).value();
    auto const chain = storage->read({}, [](Connection& db) { return read_audit_chain(db, {}); }).value();
    EXPECT_EQ(chain.size(), 2U);
    EXPECT_TRUE(verify_audit_chain(key, chain).valid);
}

TEST_F(Upkeep, vectors_without_their_record_go_and_passages_are_counted)
{
    ASSERT_TRUE(
        save_document(*storage, test::artifact("doc_1"), {test::chunk("doc_1", 0, "a"), test::chunk("doc_1", 1, "b")}));
    run("UPDATE document_artifacts SET chunk_count = 7; DROP INDEX idx_noisy_documents;"
        "INSERT INTO session_embeddings_int8 (target_id, target_kind, model_name, scale, vec_int8, summary_text, "
        "text_blake3, app_name, app_category, start_time, created_at_ms) "
        "VALUES ('doc_1#0', 'documentChunk', '', 1, x'', '', '', '', '', 0, 0), "
        "('gone', 'session', '', 1, x'', '', '', '', '', 0, 0)");
    storage.reopen();
    EXPECT_EQ(all("SELECT target_id FROM session_embeddings_int8"), "doc_1#0\n");
    EXPECT_EQ(all("SELECT chunk_count FROM document_artifacts"), "2\n");
}

TEST_F(Upkeep, rows_in_clear_that_come_late_are_sealed_too)
{
    ASSERT_TRUE(storage->write_system([](Connection& system) {
        return system.execute("INSERT INTO activity_sessions (id, app_name, app_category, window_title, start_time, "
                              "end_time) VALUES ('s1', 'Editor', 'General', 'Budget', 1, 2)");
    }));
    storage.reopen();
    EXPECT_EQ(all("SELECT id FROM activity_sessions WHERE window_title LIKE 'enc:v1:%'"), "s1\n");
    EXPECT_EQ(all("SELECT id FROM session_fts WHERE session_fts MATCH 'budget'"), "s1\n");
}

TEST_F(Upkeep, words_of_a_locked_vault_are_found_again_once_it_is_open)
{
    ASSERT_TRUE(save_document(*storage, test::artifact("doc"), {test::chunk("doc", 0, "The ferry leaves.")}, {}));
    run("DELETE FROM document_chunks_fts_v2"); // as after a compaction that was cut short
    ASSERT_TRUE(storage->keys().put_under_passphrase({}, "four ferries at the pier"));
    storage.reopen();
    ASSERT_TRUE(storage->keys().open_with_passphrase({}, "four ferries at the pier"));
    storage->do_upkeep();
    EXPECT_EQ(all("SELECT count(*) FROM document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'ferry'"), "1\n");
}
