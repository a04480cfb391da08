#include "daemon/care/backup.h"

#include "daemon/runtime/runtime_state.h"
#include "platform/files.h"
#include "protocol/vbz.h"
#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/meetings/meetings.h"
#include "support/documents.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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

TEST_F(Backup, of_a_large_vault_goes_on_in_files_beside_the_first)
{
    for (int i = 0; i < 3; ++i) {
        std::string const id = "doc_" + std::to_string(i);
        DocumentArtifact document = test::artifact(id);
        document.file_path_or_url = "/" + id;
        ASSERT_TRUE(save_document(daemon->storage(), document, {test::chunk(id, 0, "words of " + id)}));
        ASSERT_TRUE(save_activity_session(
            daemon->storage(), {.id = id, .app_name = "Editor", .window_title = "title of " + id}));
    }
    ASSERT_TRUE(create_meeting(daemon->storage(), {.id = "meet", .title = "Harbour", .capture_mode = "pipewire"}));
    ASSERT_TRUE(
        store_utterance(daemon->storage(), {.id = "u1", .meeting_id = "meet", .channel = "mic", .text = "Set sail"}));
    std::string const path = home.path() / "large.vbz";
    auto const receipt = daemon::sync::export_vbz_backup(*daemon, path, 1000);
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(receipt->session_count, 3U);
    EXPECT_EQ(receipt->document_chunk_count, 3U);
    EXPECT_TRUE(std::filesystem::exists(home.path() / "large.2.vbz"));

    // The same key, but nothing else.
    ASSERT_TRUE(daemon->storage().write({}, [](Connection& db) {
        return db.execute("DELETE FROM activity_sessions; DELETE FROM session_fts; DELETE FROM document_artifacts; "
                          "DELETE FROM document_chunks_fts_v2; DELETE FROM meetings; "
                          "DELETE FROM meeting_utterances_fts");
    }));
    ASSERT_TRUE(daemon::sync::import_vbz_backup(*daemon, path));
    EXPECT_EQ(all("SELECT id FROM session_fts WHERE session_fts MATCH 'title' ORDER BY id"), "doc_0 doc_1 doc_2 ");
    EXPECT_EQ(all("SELECT chunk_id FROM document_chunks_v2 ORDER BY 1"), "doc_0#0 doc_1#0 doc_2#0 ");
    EXPECT_EQ(all("SELECT meeting_id FROM meeting_utterances_fts WHERE text MATCH 'sail'"), "meet ");

    ASSERT_TRUE(daemon::sync::export_vbz_backup(*daemon, path));
    EXPECT_FALSE(std::filesystem::exists(home.path() / "large.2.vbz"));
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
