#include "base/text.h"
#include "crypto/aead.h"
#include "protocol/hlc.h"
#include "records/activity.h"
#include "records/projects.h"
#include "records/record.h"
#include "storage/activity/projects.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/marks.h"
#include "storage/search/chunk_search.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <set>

using namespace vembra;
using namespace vembra::storage;

// What a version of the program before this one has left in the database is brought into shape by the next start.
namespace {
struct EarlierVersions : testing::Test {
    void run(char const* sql)
    {
        auto const done = storage->write({}, [&](Connection& db) { return db.execute(sql); });
        ASSERT_TRUE(done) << done.error().message;
    }
    std::string value(std::string const& sql)
    {
        return storage->read({}, [&](Connection& db) { return db.one<std::string>(sql); }).value();
    }
    test::TemporaryStorage storage;
};
} // namespace

TEST_F(EarlierVersions, rows_stamped_with_dates_or_nothing_get_the_stamp_of_their_time)
{
    run("INSERT INTO activity_sessions (id, app_name, app_category, window_title, start_time, end_time, "
        "origin_device_id, hlc_timestamp) VALUES "
        "('date', '', '', 'enc:v1:', 1, 1, 'dev_A1B2C3D4E5F6', '2024-03-01T10:00:00Z'), "
        "('same', '', '', 'enc:v1:', 1, 1, 'dev_A1B2C3D4E5F6', '2024-03-01T12:00:00+02:00'), "
        "('blank', '', '', 'enc:v1:', 1, 1, NULL, ' '), "
        "('sound', '', '', 'enc:v1:', 1, 1, NULL, '018df974d500:0000:abcdefgh')");
    run("INSERT INTO chat_threads (id, title, created_at_ms, updated_at_ms, hlc_timestamp) VALUES "
        "('blank', '', 0, 4096, ''), ('fragment', '', 0, -5, '018df9')");
    run("DELETE FROM daemon_kv_settings WHERE setting_key = 'all_stamps_repaired'"); // it knows nothing of that
    storage.reopen();
    auto const stamp = [&](std::string const& table, std::string const& id) {
        return value("SELECT hlc_timestamp FROM " + table + " WHERE id = '" + id + "'");
    };
    EXPECT_EQ(stamp("activity_sessions", "date"), "018df974d500:0000:a1b2c3d4");
    EXPECT_EQ(stamp("activity_sessions", "same"), "018df974d500:0001:a1b2c3d4");
    EXPECT_EQ(stamp("activity_sessions", "blank"), " ");
    EXPECT_EQ(stamp("activity_sessions", "sound"), "018df974d500:0000:abcdefgh");
    EXPECT_EQ(stamp("chat_threads", "blank"), "000000001000:0000:localmig");
    EXPECT_EQ(stamp("chat_threads", "fragment"), "000000000000:0000:localmig");

    run("UPDATE chat_threads SET hlc_timestamp = '2024-03-01T10:00:00Z' WHERE id = 'blank'"); // by an older program
    storage.reopen();
    EXPECT_EQ(stamp("chat_threads", "blank"), "018df974d500:0000:localmig");
}

// One file in clear for everything, with names that are unique among all vaults and passages without context.
static void write_first_version(std::filesystem::path const& database)
{
    std::filesystem::create_directories(database.parent_path());
    auto const db = Connection::open(database.string()).value();
    auto const written = db->execute(R"(
        PRAGMA journal_mode = WAL;
        CREATE TABLE schema_migrations (version INTEGER PRIMARY KEY, applied_at_ms INTEGER, description TEXT);
        INSERT INTO schema_migrations VALUES (5, 1, '');
        CREATE TABLE projects (id TEXT PRIMARY KEY, vault_id TEXT, origin_device_id TEXT, hlc_timestamp TEXT,
            name TEXT NOT NULL UNIQUE, root_path TEXT, git_remote TEXT, last_branch TEXT, color_hex TEXT,
            created_at INTEGER, updated_at INTEGER, mascot TEXT);
        INSERT INTO projects VALUES ('p', ' ', '', '', 'Apollo', '/home/ann/apollo', '', '', '#fff', 1, 1, 'mouse');
        CREATE TABLE activity_sessions (id TEXT PRIMARY KEY, vault_id TEXT, app_name TEXT, window_title TEXT,
            app_category TEXT, executable_path TEXT, project_id TEXT REFERENCES projects(id), start_time INTEGER,
            end_time INTEGER, duration_seconds INTEGER, idle_seconds INTEGER, is_uwp INTEGER NOT NULL DEFAULT 0,
            synced_at INTEGER, mood TEXT);
        INSERT INTO activity_sessions VALUES ('own', NULL, 'Word', 'Lighthouse plan', 'Writing', '', 'p', 1, 2, 1, 0, 0, 0, 'good'),
            ('theirs', 'org:acme', 'Excel', 'Harbour budget', 'Finance', '', 'p', 1, 2, 1, 0, 0, 0, 'good'),
            ('odd', 'Org:acme', 'Excel', 'Mast', 'Finance', '', 'p', 1, 2, 1, 0, 0, 0, 'good');
        CREATE VIRTUAL TABLE session_fts USING fts5(window_title, content='activity_sessions');
        CREATE TABLE document_artifacts (artifact_id TEXT PRIMARY KEY, vault_id TEXT DEFAULT 'personal',
            source_kind TEXT, title TEXT, file_path_or_url TEXT, project_name TEXT, content_blake3 TEXT,
            byte_len INTEGER, chunk_count INTEGER, first_seen_ms INTEGER, last_accessed_ms INTEGER, hlc_timestamp TEXT,
            origin_device_id TEXT);
        INSERT INTO document_artifacts VALUES ('d', 'personal', 'plainText', 'Keeper', '/k.txt', 'Apollo', '', 1, 1, 1, 1,
            '', ''), ('e', 'personal', 'plainText', 'keeper', '/l.txt', 'Apollo', '', 1, 0, 1, 1, '', '');
        CREATE TABLE document_chunks (chunk_id TEXT PRIMARY KEY, artifact_id TEXT, chunk_index INTEGER,
            locator_label TEXT, text_content TEXT, text_blake3 TEXT, created_at_ms INTEGER);
        INSERT INTO document_chunks VALUES ('d#0', 'd', 0, 'Line 1', 'The keeper lights the lamp.', '', 1);
        CREATE TABLE compliance_audit_log (seq INTEGER PRIMARY KEY, timestamp_ms INTEGER, vault_id TEXT,
            event_type TEXT, summary TEXT, prev_hash TEXT, entry_hash TEXT);
        INSERT INTO compliance_audit_log VALUES (7, 1, 'org:acme', 'A', '', '', ''), (8, 1, '', 'B', '', '', '');
    )");
    ASSERT_TRUE(written) << written.error().message;
}

TEST(FirstVersion, its_one_file_in_clear_becomes_encrypted_databases_for_each_vault)
{
    test::TemporaryHome const home;
    std::filesystem::path const database = home.path() / "data" / "vembra_workstream.db";
    write_first_version(database);
    // As after a crash between the two steps in which the encrypted file takes the other one's place.
    std::filesystem::rename(database, database.string() + ".plaintext.old");
    auto const opened = Storage::open({.database = database});
    ASSERT_TRUE(opened) << opened.error().message;
    std::shared_ptr<Storage> const storage = *opened;

    auto const value = [&](VaultId const& vault, char const* sql) {
        return storage->read(vault, [&](Connection& db) { return db.one<std::string>(sql); }).value_or("nothing");
    };
    VaultId const personal, organisation("org:acme");
    EXPECT_EQ(storage::search_sessions_fts(*storage, personal, "lighthouse", 5, false)->size(), 1u);
    EXPECT_EQ(storage::search_sessions_fts(*storage, personal, "harbour", 5, false)->size(), 0u);
    EXPECT_EQ(storage::search_sessions_fts(*storage, organisation, "harbour", 5, false)->size(), 1u);
    EXPECT_EQ(storage::search_chunks_fts(*storage, personal, "lamp", 5)->size(), 1u);
    EXPECT_EQ(value(personal, "SELECT count(*) FROM activity_sessions"), "2"); // no organisation's name
    EXPECT_EQ(value(personal, "SELECT group_concat(seq || event_type) FROM compliance_audit_log"), "1B");
    EXPECT_EQ(value(organisation, "SELECT group_concat(seq || event_type) FROM compliance_audit_log"), "1A");
    EXPECT_EQ(
        value(personal, "SELECT count(*) || ' of ' || (SELECT count(*) FROM kg_relations) FROM kg_entities"), "2 of 1");
    EXPECT_TRUE(storage->write(personal,
        [](Connection& db) { return storage::upsert_project_by_name(db, {}, {.name = "Apollo", .time_ms = 5}); }));
    EXPECT_EQ(
        storage->read_system([](Connection& db) { return db.one<int>("SELECT count(*) FROM projects"); }).value(), 0);

    std::string left;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(database.parent_path())) {
        if (!entry.is_regular_file())
            continue;
        std::ifstream file(entry.path(), std::ios::binary);
        std::string const content(std::istreambuf_iterator<char>(file), {});
        if (content.find("ighthouse") != content.npos || content.find("SQLite format 3") != content.npos)
            left += entry.path().filename().string() + " ";
    }
    EXPECT_EQ(left, "");
}

TEST_F(EarlierVersions, a_column_that_came_without_a_new_version_is_added)
{
    run("ALTER TABLE projects DROP COLUMN neural_metadata_json");
    storage.reopen();
    EXPECT_EQ(value("SELECT count(neural_metadata_json) FROM projects"), "0");
}

TEST_F(EarlierVersions, names_that_differ_in_their_case_only_become_one)
{
    run("INSERT INTO kg_entities (entity_id, canonical_name, entity_type, created_at_ms, updated_at_ms) VALUES "
        "('a', 'Vienna', 'Topic', 1, 1), ('b', 'VIENNA', 'Topic', 1, 1), ('c', 'Danube', 'Topic', 1, 1)");
    run("INSERT INTO kg_relations (relation_id, source_id, target_id, relation_type, valid_from, hlc_timestamp) VALUES "
        "('r', 'b', 'c', 'has', 1, '')");
    run("DELETE FROM daemon_kv_settings WHERE setting_key = 'all_rows_sealed'"); // it knows nothing of that
    storage.reopen();
    EXPECT_EQ(value("SELECT group_concat(entity_id) FROM kg_entities"), "a,c");
    EXPECT_EQ(value("SELECT source_id FROM kg_relations"), "a");
}

// Also when somebody goes back to such a version for a while.
TEST_F(EarlierVersions, names_of_people_go_from_what_tells_of_deletions)
{
    std::string const early = "018df974d500:0000:abcdefgh";
    std::string const late = "018df974d500:0001:abcdefgh";
    auto const bury = [&](std::string const& id, std::string_view kind, std::string_view stamp) {
        run(fmt::format("INSERT INTO sync_tombstones (entity_id, entity_kind, vault_id, hlc_timestamp, "
                        "origin_device_id, reason, purged_at_ms) VALUES ('{}', '{}', 'personal', '{}', 'dev_1', '', 1)",
            id, kind, stamp)
                .c_str());
    };
    auto const marks = [&] {
        return value("SELECT group_concat(entity_id || ' ' || hlc_timestamp, ' ') FROM (SELECT entity_id, "
                     "hlc_timestamp FROM sync_tombstones ORDER BY 1)");
    };
    bury("person:ann:1", "kg_entities", early);
    bury("project#Ann", "document", early);
    bury("s1", "session", early);
    storage.reopen();
    std::set<std::string> const once {
        mark_of("person:ann:1") + " " + early, mark_of("project#Ann") + " " + early, "s1 " + early};
    EXPECT_EQ(marks(), text::join(once, " "));

    bury("person:ann:1", "kg_entities", late);
    bury("project#Ann", "document", "018df974d4ff:0000:abcdefgh");
    storage.reopen();
    std::set<std::string> const twice {
        mark_of("person:ann:1") + " " + late, mark_of("project#Ann") + " " + early, "s1 " + early};
    EXPECT_EQ(marks(), text::join(twice, " "));

    // Another computer told it without a name that Ben is gone, which it couldn't follow.
    run("INSERT INTO kg_entities (entity_id, canonical_name, entity_type, created_at_ms, updated_at_ms) VALUES "
        "('person:ben:2', 'Ben', 'Person', 1, 1), ('person:eve:3', 'Eve', 'Person', 1, 1)");
    bury(mark_of("person:ben:2"), "kgEntity", early);
    run("INSERT INTO sync_cursors (peer_device_id, vault_id, last_hlc_timestamp, updated_at_ms) "
        "VALUES ('dev_1', 'personal', '', 5)");
    storage.reopen();
    EXPECT_EQ(value("SELECT group_concat(entity_id) FROM kg_entities"), "person:eve:3");
}

TEST_F(EarlierVersions, changes_logged_in_clear_are_sealed_as_the_records_are_now)
{
    records::ProjectIntelligenceRecord const project {.project_id = "p",
        .project_name = "Apollo",
        .vault_id = "personal",
        .executive_summary = "Land on the moon.",
        .hlc_timestamp = "018df974d500:0000:abcdefgh"};
    ASSERT_TRUE(
        storage->write({}, [&](Connection& db, ColumnCipher const& cipher) { return upsert(db, cipher, project); }));
    run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, entity_id, op_kind, "
        "payload_json, created_at_ms) VALUES "
        "('by name', 'h', '', 'personal', 'project_intelligence', 'Apollo', 'UPSERT', '{\"old\": \"words\"}', 1), "
        "('sealed', 'h', '', 'personal', 'project_intelligence', 'gone', 'UPSERT', 'enc:v1: 00Ff', 1), "
        "('gone', 'h', '', 'personal', 'project_intelligence', 'gone', 'UPSERT', '{}', 1), "
        "('no action', 'h', '', 'personal', 'work_action', 'gone', 'UPSERT', NULL, 1), "
        "('tombstone', 'h', '', 'personal', 'session', 's', 'TOMBSTONE', NULL, 1)");
    storage.reopen();
    EXPECT_EQ(
        value("SELECT group_concat(op_id) FROM sync_oplog WHERE payload_json IS NULL"), "by name,sealed,tombstone");
    EXPECT_EQ(value("SELECT hex(payload_cipher) FROM sync_oplog WHERE op_id = 'sealed'"), "00FF");
    Bytes const payload = *hex_decode(value("SELECT hex(payload_cipher) FROM sync_oplog WHERE op_id = 'by name'"));
    auto const cipher = storage->cipher({}).value();
    auto const opened = crypto::decrypt_aead_frame(cipher.key().view(), payload, {});
    EXPECT_EQ(text_of(opened.value()), records::serialize(project));
}
