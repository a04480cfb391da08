#include "daemon/care/backup.h"

#include "daemon/care/backup_files.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/files.h"
#include "platform/secret_protector.h"
#include "protocol/vbz.h"
#include "storage/activity/sessions.h"
#include "storage/databases/kept_copy.h"
#include "storage/databases/lost_memory.h"
#include "storage/databases/vault_files.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/erasure/purge.h"
#include "storage/meetings/meetings.h"
#include "storage/vaults/archive_keys.h"
#include "support/documents.h"
#include "support/small_disk.h"
#include "support/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::storage;

class Backup : public testing::Test {
protected:
    std::string stamp(int64_t ms) { return protocol::format_hlc(uint64_t(now + ms), 0, "dev_2"); }

    std::filesystem::path write_archive(records::VbzPayload const& payload)
    {
        SecretBytes const key = daemon->active_vault().key->get_dek().value();
        std::filesystem::path const path = home.path() / "memory.vbz";
        EXPECT_TRUE(platform::replace_file(path, protocol::vbz::encode_bundle(payload, key, 7).value().archive));
        return path;
    }
    std::string all(std::string_view sql)
    {
        std::string found;
        EXPECT_TRUE(daemon->storage().read({}, [&](Connection& db) {
            return db.each(sql, [&](Row const& row) { found += std::string(row.text(0)) + " "; });
        }));
        return found;
    }

    test::TemporaryHome home;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon =
        daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    int64_t const now = now_ms() - HOUR_MS;
};

TEST_F(Backup, brings_back_what_is_gone_and_leaves_what_is_newer)
{
    using namespace records;
    // What has changed here, and what was deleted, since the archive was written.
    DocumentArtifact renamed = test::artifact("doc_1", "Renamed");
    renamed.hlc_timestamp = stamp(20);
    ASSERT_TRUE(save_document_artifact(daemon->storage(), renamed));
    ASSERT_TRUE(daemon->storage().write({}, [&](Connection& db) {
        return write_tombstone(db, {}, "documentArtifact", "doc_gone", {stamp(20), "dev_1", "", 0});
    }));

    SessionDictionary dictionary;
    VbzPayload payload {.vault_id = "personal", .origin_device_id = "dev_2", .end_hlc = stamp(10)};
    payload.sessions = encode_columnar_sessions(
        {{.id = "s1", .hlc_timestamp = stamp(1), .app_name = "Editor", .window_title = "Ferries to Zanzibar"}},
        dictionary);
    payload.dictionary = dictionary.texts();
    for (std::string const id : {"doc_1", "doc_2", "doc_gone"}) {
        DocumentArtifact document = test::artifact(id, "As it was");
        document.hlc_timestamp = stamp(10);
        payload.document_artifacts.push_back(document);
        DocumentChunkV2 passage = test::chunk(id, 0, "words");
        passage.vault_id = "org:other"; // a record doesn't choose its vault
        passage.hlc_timestamp = stamp(10);
        payload.document_chunks.push_back(passage);
    }
    payload.chat_threads = {{.id = "t1", .title = "Plans", .hlc_timestamp = stamp(1)}};
    payload.chat_messages = {{.id = "m1", .thread_id = "t1", .role = "user", .hlc_timestamp = stamp(1)},
        {.id = "m2", .thread_id = "no thread", .role = "user", .hlc_timestamp = stamp(1)}};
    payload.kg_entities = {{.entity_id = "e1", .canonical_name = "Ann", .entity_type = "Person"},
        {.entity_id = "e2", .canonical_name = "Harbour", .entity_type = "Place"}};
    payload.kg_relations = {{.relation_id = "r1",
                                .source_id = "e1",
                                .target_id = "e2",
                                .origin_session_id = "no session",
                                .hlc_timestamp = stamp(1)},
        {.relation_id = "r2", .source_id = "e1", .target_id = "no entity", .hlc_timestamp = stamp(1)}};
    payload.decisions_and_notes = pack_memory_carriers({{.id = "d1", .project_id = "no project", .title = "Sail"}},
        {{.fact_id = "f1", .subject = "Ann", .hlc_timestamp = stamp(1)}}, {});
    std::string const path = write_archive(payload);

    auto const receipt = daemon::sync::import_vbz_backup(*daemon, " \"" + path + "\" ");
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(receipt->message,
        "Restored 1 sessions, 0 blocks, 0 tombstones, 1 documents, 2 chunks, 0 actions, 1 decisions, 1 "
        "chat threads, 1 chat messages, 2 entities, 1 relations from "
            + path);
    EXPECT_EQ(all("SELECT title FROM document_artifacts ORDER BY artifact_id"), "Renamed As it was ");
    EXPECT_EQ(
        all("SELECT chunk_id FROM document_chunks_v2 WHERE vault_id = 'personal' ORDER BY 1"), "doc_1#0 doc_2#0 ");
    EXPECT_EQ(all("SELECT id FROM session_fts WHERE session_fts MATCH 'zanzibar'"), "s1 ");
    EXPECT_EQ(all("SELECT fact_id FROM semantic_facts"), "f1 ");
    EXPECT_THAT(
        all("SELECT summary FROM compliance_audit_log WHERE event_type = 'BACKUP_IMPORTED'"), receipt->message + " ");
}

TEST_F(Backup, forgets_no_document_that_is_kept_here)
{
    ASSERT_TRUE(save_document_artifact(daemon->storage(), test::artifact("doc_1")));
    std::string const later = stamp(2 * HOUR_MS);
    records::VbzPayload payload {.vault_id = "personal", .origin_device_id = "dev_2", .end_hlc = later};
    for (std::string const id : {"doc_1", "doc_2"})
        payload.tombstones.push_back({.tombstone_id = id + ":documentArtifact",
            .vault_id = "personal",
            .origin_device_id = "dev_2",
            .hlc_timestamp = later,
            .entity_type = "documentArtifact",
            .entity_id = id});
    ASSERT_TRUE(daemon::sync::import_vbz_backup(*daemon, write_archive(payload).string()));
    EXPECT_EQ(all("SELECT artifact_id FROM document_artifacts"), "doc_1 ");
    EXPECT_EQ(all("SELECT entity_id FROM sync_tombstones"), "doc_2 ");
}

TEST_F(Backup, brings_back_what_a_file_said_before_it_was_saved_again)
{
    std::filesystem::path const plan = home.path() / "plan.md";
    std::filesystem::path const letter = home.path() / "letter.md";
    auto const save = [&](std::filesystem::path const& file, std::string_view content) {
        std::ofstream(file) << content;
        return daemon->ingestor().ingest_document({.path = file, .now_ms = now_ms()}).value()->artifact_id;
    };
    save(plan, "The harbour opens in May.");
    save(letter, "Dear Ann.");
    std::string const backup = (home.path() / "memory.vbz").string();
    ASSERT_TRUE(daemon::sync::export_vbz_backup(*daemon, backup));
    save(plan, "The harbour opens in June.");
    std::string const forgotten = save(letter, "Dear Bob.");
    ASSERT_TRUE(daemon->storage().write({}, [&](Connection& db) -> Result<void> {
        TRY(erase_record(
            db, {}, RecordKind::Document, forgotten, TRY(deletion_now(daemon->storage(), db, "unwanted"))));
        return {};
    }));

    constexpr char MAY[] = "SELECT artifact_id FROM document_chunks_fts_v2 f JOIN document_chunks_v2 c "
                           "ON c.rowid = f.rowid WHERE document_chunks_fts_v2 MATCH 'may'";
    EXPECT_EQ(all(MAY), "");
    EXPECT_EQ(daemon::sync::import_vbz_backup(*daemon, backup)->earlier_texts, 1u);
    EXPECT_NE(all(MAY), "");
    EXPECT_EQ(all("SELECT COUNT(*) FROM document_artifacts"), "2 "); // and no letter
    save(plan, "The harbour opens in July.");
    EXPECT_NE(all(MAY), "");
    EXPECT_EQ(daemon::sync::import_vbz_backup(*daemon, backup)->imported_document_artifacts, 0u);
}

// Nothing was copied yet when the database was lost, so that there is nothing to mend it from.
TEST_F(Backup, fills_a_memory_again_that_was_lost)
{
    std::filesystem::path const system = daemon->storage().database_path();
    std::filesystem::path const personal = vaults_folder(system) / "personal.db";
    auto const protector = platform::user_secret_protector();
    ASSERT_TRUE(save_document(daemon->storage(), test::artifact("doc_1", "Plan"), {test::chunk("doc_1", 0, "words")}));
    std::string const backup = (home.path() / "memory.vbz").string();
    ASSERT_TRUE(daemon::sync::export_vbz_backup(*daemon, backup));
    EXPECT_EQ(set_unreadable_memory_aside(system, *protector).error().code, ErrorCode::Invalid);
    for (bool const is_missing : {true, false}) {
        daemon.reset();
        if (is_missing)
            std::filesystem::remove(personal);
        else
            std::ofstream(personal) << std::string(100'000, 'x');
        auto const refused = daemon::DaemonRuntimeState::open({.database = system});
        ASSERT_FALSE(refused);
        EXPECT_THAT(refused.error().message, testing::HasSubstr("vembra --start-empty")); // which does this:
        ASSERT_TRUE(set_unreadable_memory_aside(system, *protector));
        EXPECT_EQ(has_content(damaged_file_of(personal)), !is_missing);
        daemon = daemon::DaemonRuntimeState::open({.database = system}).value();
        EXPECT_EQ(all("SELECT title FROM document_artifacts"), "");
        auto const restored = daemon::sync::import_vbz_backup(*daemon, backup);
        ASSERT_TRUE(restored) << restored.error().message;
        EXPECT_EQ(all("SELECT title FROM document_artifacts"), "Plan ");
    }
}

TEST_F(Backup, of_a_large_vault_is_whole_or_refused)
{
    for (int i = 0; i < 3; ++i) {
        std::string const id = "doc_" + std::to_string(i);
        DocumentArtifact document = test::artifact(id);
        document.file_path_or_url = "/" + id;
        ASSERT_TRUE(save_document(daemon->storage(), document, {test::chunk(id, 0, "words of " + id)}));
        ASSERT_TRUE(save_activity_session(
            daemon->storage(), {.id = id, .app_name = "Editor", .window_title = "title of " + id}));
    }
    for (std::string const id : {"meet", "deleted"}) {
        ASSERT_TRUE(create_meeting(daemon->storage(), {.id = id, .title = id, .capture_mode = "pipewire"}));
        ASSERT_TRUE(
            store_utterance(daemon->storage(), {.id = id, .meeting_id = id, .channel = "mic", .text = "Set sail"}));
    }
    ASSERT_TRUE(daemon->storage().write(
        {}, [](Connection& db) { return db.run("UPDATE meetings SET deleted_at_ms = 1 WHERE id = 'deleted'"); }));
    // Another backup's, by its name.
    ASSERT_TRUE(platform::replace_file(home.path() / "large.2.vbz", bytes_of("another's")));
    std::filesystem::path const path = home.path() / "large.vbz";
    auto const receipt = daemon::sync::export_vbz_backup(*daemon, path, 1000);
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(receipt->session_count, 3U);
    EXPECT_EQ(receipt->document_chunk_count, 3U);

    // The same key, but nothing else.
    ASSERT_TRUE(daemon->storage().write({}, [](Connection& db) {
        return db.execute("DELETE FROM activity_sessions; DELETE FROM session_fts; DELETE FROM document_artifacts; "
                          "DELETE FROM document_chunks_fts_v2; DELETE FROM meetings; "
                          "DELETE FROM meeting_utterances_fts");
    }));
    std::filesystem::path const copy = home.path() / "copy";
    std::filesystem::create_directory(copy);
    std::filesystem::copy(path, copy / "renamed.vbz");
    EXPECT_THAT(daemon::sync::import_vbz_backup(*daemon, (copy / "renamed.vbz").string()).error().message,
        testing::HasSubstr("not all are here. Copy these beside it, too: renamed."));
    EXPECT_EQ(all("SELECT id FROM activity_sessions UNION SELECT artifact_id FROM document_artifacts"), "");

    for (auto const& file : std::filesystem::directory_iterator(home.path())) {
        if (file.path().filename().string().starts_with("large.") && file.path() != path)
            std::filesystem::copy(file, copy);
    }
    auto const restored = daemon::sync::import_vbz_backup(*daemon, (copy / "renamed.vbz").string());
    ASSERT_TRUE(restored) << restored.error().message;
    EXPECT_EQ(all("SELECT id FROM session_fts WHERE session_fts MATCH 'title' ORDER BY id"), "doc_0 doc_1 doc_2 ");
    EXPECT_EQ(all("SELECT chunk_id FROM document_chunks_v2 ORDER BY 1"), "doc_0#0 doc_1#0 doc_2#0 ");
    EXPECT_EQ(all("SELECT meeting_id FROM meeting_utterances_fts WHERE text MATCH 'sail'"), "meet ");

    // A smaller one in its place leaves nothing of it, and all of others.
    ASSERT_TRUE(daemon::sync::export_vbz_backup(*daemon, path));
    std::vector<std::string> left;
    for (auto const& file : std::filesystem::directory_iterator(home.path())) {
        if (file.path().extension() == ".vbz")
            left.push_back(file.path().filename());
    }
    EXPECT_THAT(left, testing::UnorderedElementsAre("large.vbz", "large.2.vbz"));
}

TEST_F(Backup, opens_on_another_computer_by_its_passphrase)
{
    constexpr std::string_view PASSPHRASE = "four ferries at the pier";
    std::string const path = home.path() / "memory.vbz";
    ASSERT_TRUE(save_document(daemon->storage(), test::artifact("doc_1"), {test::chunk("doc_1", 0, "Set sail")}));
    ASSERT_TRUE(put_archive_key_under_passphrase(daemon->storage(), {}, PASSPHRASE));
    EXPECT_TRUE(daemon::sync::export_vbz_backup(*daemon, path)->opens_elsewhere);

    test::TemporaryHome const other_home;
    std::string const later_path = other_home.path() / "later.vbz";
    auto const other = daemon::DaemonRuntimeState::open({.database = other_home.path() / "data" / "vembra.db"}).value();
    auto const passages = [&] { return load_artifact_chunks_v2(other->storage(), "doc_1").value(); };
    std::string const made_before = other_home.path() / "before.vbz";
    ASSERT_TRUE(daemon::sync::export_vbz_backup(*other, made_before));

    EXPECT_TRUE(daemon::sync::needs_passphrase(*other, path).value());
    EXPECT_EQ(daemon::sync::import_vbz_backup(*other, path).error().code, ErrorCode::Locked);
    auto const refused = daemon::sync::import_vbz_backup(*other, path, "four fairies at the pier");
    EXPECT_EQ(refused.error().message, "It doesn't open with this passphrase.");
    EXPECT_TRUE(passages().empty());
    EXPECT_EQ(archive_keys(other->storage(), {})->size(), 1U);

    auto const restored = daemon::sync::import_vbz_backup(*other, path, PASSPHRASE);
    ASSERT_TRUE(restored) << restored.error().message;
    ASSERT_EQ(passages().size(), 1U);
    EXPECT_EQ(passages()[0].raw_text, "Set sail");

    EXPECT_TRUE(daemon::sync::import_vbz_backup(*other, path)) << "it has the key now";
    EXPECT_TRUE(daemon::sync::import_vbz_backup(*other, made_before));

    // Whoever has given somebody a backup can't open theirs by that.
    EXPECT_FALSE(sealed_archive_key(other->storage(), {}).value());
    ASSERT_TRUE(put_archive_key_under_passphrase(other->storage(), {}, "nine gulls on a crane"));
    EXPECT_TRUE(daemon::sync::export_vbz_backup(*other, later_path)->opens_elsewhere);
    EXPECT_FALSE(daemon::sync::import_vbz_backup(*daemon, later_path, PASSPHRASE));
    EXPECT_TRUE(daemon::sync::import_vbz_backup(*daemon, later_path, "nine gulls on a crane"));

    // Whoever erases the memory with its key has none of that left.
    ASSERT_TRUE(crypto_shred(other->storage(), {}));
    EXPECT_EQ(archive_keys(other->storage(), {})->size(), 1U);
    EXPECT_FALSE(sealed_archive_key(other->storage(), {}).value());
    EXPECT_FALSE(std::filesystem::exists(other_home.path() / "later.vbzkey"));
    EXPECT_FALSE(daemon::sync::needs_passphrase(*other, later_path));
}

TEST_F(Backup, that_fits_no_longer_leaves_the_earlier_one)
{
    std::filesystem::path const disk = home.path() / "disk";
    std::filesystem::create_directory(disk);
    test::SmallDisk const small(disk, 256 * 1024);
    if (!small)
        GTEST_SKIP() << "a small disk can't be had here";
    ASSERT_TRUE(save_document(daemon->storage(), test::artifact("doc_1"), {test::chunk("doc_1", 0, "Set sail")}));
    std::string const path = disk / "memory.vbz";
    ASSERT_TRUE(daemon::sync::export_vbz_backup(*daemon, path));

    std::vector<DocumentChunkV2> many;
    for (uint32_t i = 0; i < 200; ++i)
        many.push_back(test::chunk("doc_2", i, hex_encode(SecretBytes::random(2000).view())));
    DocumentArtifact large = test::artifact("doc_2");
    large.file_path_or_url = "/large";
    ASSERT_TRUE(save_document(daemon->storage(), large, many));
    auto const full = daemon::sync::export_vbz_backup(*daemon, path, 100'000);
    ASSERT_FALSE(full);
    EXPECT_EQ(full.error().code, ErrorCode::Full) << full.error().message;
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(disk), {}), 1);
    EXPECT_TRUE(daemon::sync::import_vbz_backup(*daemon, path));
}

TEST_F(Backup, leaves_out_what_cannot_be_opened_and_names_it)
{
    ASSERT_TRUE(save_document(daemon->storage(), test::artifact("doc_1", "Ferries"),
        {test::chunk("doc_1", 0, "Set sail"), test::chunk("doc_1", 1, "At noon")}));
    ASSERT_TRUE(daemon->storage().write({}, [](Connection& db) {
        return db.run("UPDATE document_chunks_v2 SET raw_text = 'enc:v1:00' WHERE chunk_id = 'doc_1#0'");
    }));
    std::string const path = home.path() / "memory.vbz";
    auto const receipt = daemon::sync::export_vbz_backup(*daemon, path);
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(receipt->document_chunk_count, 1U);
    EXPECT_THAT(receipt->left_out, testing::ElementsAre("passage 1 of \"Ferries\""));
    EXPECT_TRUE(daemon::sync::import_vbz_backup(*daemon, path));
}

TEST_F(Backup, is_one_moment_of_a_vault_that_is_written_meanwhile)
{
    // Each document is replaced by one with another text again and again, as by somebody who saves often.
    auto const store = [&](int version) {
        std::string const id = "doc_" + std::to_string(version);
        DocumentArtifact document = test::artifact(id);
        document.hlc_timestamp.clear();
        return daemon->storage().write({}, [&](Connection&, ColumnCipher const&) -> Result<void> {
            auto const placed = TRY(replace_document(daemon->storage(), document, {test::chunk(id, 0, "version")}, {}));
            for (std::string const& earlier : placed.displaced)
                TRY(leave_places(daemon->storage(), {}, earlier, {document.file_path_or_url}, id));
            return {};
        });
    };
    ASSERT_TRUE(store(0));
    std::jthread const writer([&](std::stop_token const& stop) {
        for (int version = 1; !stop.stop_requested(); ++version)
            (void)store(version);
    });
    std::vector<SecretBytes> const keys = archive_keys(daemon->storage(), {}).value();
    for (int i = 0; i < 30; ++i) {
        std::string const path = home.path() / "memory.vbz";
        ASSERT_TRUE(daemon::sync::export_vbz_backup(*daemon, path));
        auto const payload = daemon::sync::read_archive(path, keys).value();
        ASSERT_EQ(payload.document_artifacts.size(), 1U);
        ASSERT_EQ(payload.document_chunks.size(), 1U);
        EXPECT_EQ(payload.document_chunks[0].artifact_id, payload.document_artifacts[0].artifact_id);
    }
}

TEST_F(Backup, changes_no_vault_but_its_own)
{
    records::VbzPayload payload {.vault_id = "org:harbour", .origin_device_id = "dev_2", .end_hlc = stamp(1)};
    std::string const path = write_archive(payload);
    EXPECT_EQ(daemon::sync::import_vbz_backup(*daemon, path).error().message,
        "This backup is of vault 'org:harbour', and vault 'personal' is open");
    payload.vault_id = "personal";
    payload.tombstones = {{.vault_id = "org:harbour", .hlc_timestamp = stamp(1), .entity_type = "session"}};
    write_archive(payload);
    EXPECT_EQ(daemon::sync::import_vbz_backup(*daemon, path).error().code, ErrorCode::Invalid);
}

TEST_F(Backup, says_why_a_file_is_no_help)
{
    EXPECT_EQ(
        daemon::sync::import_vbz_backup(*daemon, "'/no/file'").error().message, "Backup file does not exist: /no/file");
    std::filesystem::path const path = home.path() / "other.vbz";
    ASSERT_TRUE(
        platform::replace_file(path, protocol::vbz::encode_bundle({}, SecretBytes::random(32), 7).value().archive));
    EXPECT_THAT(daemon::sync::import_vbz_backup(*daemon, path.string()).error().message,
        testing::StartsWith("Failed to decrypt or decode .vbz backup: Decryption failed or invalid DEK"));
    daemon->active_vault().key->lock();
    EXPECT_EQ(daemon::sync::import_vbz_backup(*daemon, path.string()).error().message, "Vault is locked");
}
