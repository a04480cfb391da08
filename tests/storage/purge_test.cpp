#include "storage/erasure/purge.h"

#include "base/text.h"
#include "platform/files.h"
#include "protocol/hlc.h"
#include "records/chat.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/record.h"
#include "rules/privacy.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/erasure/marks.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_profiles.h"
#include "support/documents.h"
#include "support/one_of_each.h"
#include "support/temporary_storage.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <sqlite3.h>
#include <thread>

using namespace vembra;
using namespace vembra::records;
using namespace vembra::storage;

// A vault with one record of each kind that is about "quagga", and one that isn't.
class Purge : public testing::Test {
protected:
    void SetUp() override
    {
        store("old", "heron", "Birds", 1000);
        one_of_each = row_counts();
        store("new", "quagga", "Extinct", 2000);
    }

    void store(std::string const& id, std::string const& word, std::string const& project, int64_t time)
    {
        test::store_one_of_each(*storage, {}, {id, word, project, time});
    }

    template <typename T> void write(T const& record)
    {
        auto const written =
            storage->write({}, [&](Connection& db, ColumnCipher const& cipher) { return upsert(db, cipher, record); });
        ASSERT_TRUE(written) << written.error().message;
    }

    std::string row_counts()
    {
        std::string counts;
        for (std::string const table : {"activity_sessions", "session_fts", "work_actions", "focus_blocks",
                 "document_artifacts", "document_chunks", "document_chunks_v2", "document_chunks_fts_v2",
                 "session_embeddings_int8", "chat_threads", "chat_messages", "decisions_and_notes", "kg_entities",
                 "semantic_facts", "procedural_memories", "project_intelligence", "meetings", "meeting_utterances",
                 "meeting_utterances_fts", "meeting_notes_fts"}) {
            auto const rows =
                storage->read({}, [&](Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM " + table); });
            if (rows.value())
                counts += fmt::format("{} {}, ", *rows, table);
        }
        return counts;
    }

    // The hash of the last entry of a sound audit log, and what it says.
    std::string audit_head()
    {
        SecretBytes const key = storage->audit_key({}).value();
        auto const chain = storage->read({}, [](Connection& db) { return read_audit_chain(db, {}); }).value();
        EXPECT_TRUE(verify_audit_chain(key, chain).valid);
        return chain.back().entry_hash + " " + chain.back().summary;
    }

    std::string gone()
    {
        std::set<std::string> ids;
        EXPECT_TRUE(storage->read({}, [&](Connection& db) {
            return db.each("SELECT entity_id FROM sync_tombstones WHERE entity_kind <> 'project'",
                [&](Row const& row) { ids.emplace(row.text(0)); });
        }));
        for (std::string const of_graph : {"e_new", "link_new", "author"}) {
            if (ids.erase(mark_of(of_graph)))
                ids.insert(of_graph);
        }
        return text::join(ids, " ");
    }

    // Whether the file still holds a word anywhere, in unused parts of its pages too.
    bool file_holds(std::string_view word)
    {
        sqlite3_int64 size = 0;
        std::string pages;
        EXPECT_TRUE(storage->read({}, [&](Connection& db) -> Result<void> {
            unsigned char* const bytes = sqlite3_serialize(db.handle(), "main", &size, 0);
            pages.assign(reinterpret_cast<char*>(bytes), size_t(size));
            sqlite3_free(bytes);
            return {};
        }));
        EXPECT_TRUE(text::contains(pages, "sync_tombstones"));
        return text::contains_ignoring_ascii_case(pages, word);
    }

    test::TemporaryStorage storage;
    std::string one_of_each; // sealed texts don't show in the file, so their rows are counted
};

TEST_F(Purge, leaves_no_trace_of_a_project)
{
    ASSERT_TRUE(file_holds("quagga"));
    auto const receipt = gdpr_purge(*storage, {}, std::nullopt, " EXTINCT ", " asked to ");
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(audit_head(),
        receipt->audit_entry_hash
            + " GDPR Art. 17 cascading purge (asked to): sessions=1, "
              "focus_blocks=1, embeddings=3, tombstones=2");
    EXPECT_EQ(gone(), "a_new d_new doc_new e_new f_new fact_new link_new meet_new p_new s_new t_new");
    EXPECT_EQ(row_counts(), one_of_each);
    EXPECT_FALSE(file_holds("quagga"));
    EXPECT_FALSE(file_holds("extinct"));
}

TEST_F(Purge, of_a_project_takes_what_belongs_to_it_and_not_what_sounds_like_it)
{
    write(ChatThread {.id = "other", .title = "Are extinct birds like the Extinction?", .updated_at_ms = 3000});
    write(ChatMessage {
        .id = "question", .thread_id = "t_old", .role = "user", .content = "When?", .created_at_ms = 3000});
    write(ChatMessage {.id = "answer",
        .thread_id = "t_old",
        .role = "assistant",
        .citations = {{.title = "quagga", .project_name = "Extinct"}},
        .created_at_ms = 3001});
    ASSERT_TRUE(gdpr_purge(*storage, {}, std::nullopt, "extinct", ""));
    EXPECT_EQ(gone(), "a_new answer d_new doc_new e_new f_new fact_new link_new meet_new p_new question s_new t_new");

    ASSERT_TRUE(save_activity_session(*storage, {.id = "s_alps", .project_name = "Österreich"}));
    EXPECT_EQ(gdpr_purge(*storage, {}, std::nullopt, "österreich", "")->purged_sessions, 1U);
}

TEST_F(Purge, leaves_no_trace_of_what_a_privacy_rule_keeps_out)
{
    // The window's own text was captured, too.
    DocumentArtifact capture = test::artifact("view", "About the quagga");
    capture.source_kind = DocumentSourceKind::UiaViewport;
    ASSERT_TRUE(save_document(*storage, capture, {test::chunk("view", 0, "A quagga on the screen")}));
    write(WorkAction {.action_id = "a_view",
        .session_id = "s_new",
        .artifact_id = "view",
        .action_kind = WorkActionKind::ViewportCapture,
        .summary = "quagga"});

    // An answer rests on the document, and only the document tells of its author.
    write(ChatMessage {.id = "answer",
        .thread_id = "t_new",
        .role = "assistant",
        .content = "extinct",
        .citations = {{.artifact_id = "doc_new"}},
        .created_at_ms = 2001});
    write(KgEntity {.entity_id = "author", .canonical_name = "Ann", .entity_type = "Person"});
    write(KgRelation {
        .relation_id = "wrote", .source_id = "author", .target_id = "e_new", .origin_artifact_id = "doc_new"});

    rules::PublishedPrivacyRule const rule {"quagga", rules::PrivacyRuleKind::TitleKeyword};
    auto const preview = preview_privacy_rule(*storage, rule);
    ASSERT_TRUE(preview) << preview.error().message;
    EXPECT_THAT(preview->documents, testing::UnorderedElementsAre("About the quagga", "quaggadocumentartifacts"));
    EXPECT_EQ(preview->sessions + preview->answers, 2U);
    EXPECT_EQ(gone(), "");

    auto const erased = purge_unwanted(*storage, unwanted_by(rule));
    ASSERT_TRUE(erased) << erased.error().message;
    EXPECT_EQ(*erased, 1U);
    EXPECT_EQ(gone(), "a_view answer author doc_new e_new f_new m_new s_new t_new view");
    EXPECT_FALSE(file_holds("About the quagga"));
    EXPECT_FALSE(file_holds("The quagga lived here"));
    EXPECT_FALSE(file_holds("on the screen"));
}

// What is gone is gone from answers, too, and is told before it goes.
TEST_F(Purge, forgets_a_time_and_what_tells_of_it)
{
    DocumentArtifact added = test::artifact("added", "Added by hand");
    added.file_path_or_url = "/home/ann/by-hand";
    added.first_seen_ms = added.last_accessed_ms = 2050;
    ASSERT_TRUE(save_document(*storage, added, {}));
    // It was open since before, and a document of last week was opened again.
    ASSERT_TRUE(save_activity_session(*storage,
        {.id = "s_long",
            .window_title = "Long",
            .file_path = "/home/ann/quaggadocumentplaces",
            .start_time = 1900,
            .end_time = 2100}));
    ASSERT_TRUE(storage->write({}, [](Connection& db) {
        return db.run("UPDATE document_artifacts SET last_accessed_ms = 2060 WHERE artifact_id = 'doc_old'");
    }));
    // An hour later somebody asked about both birds.
    auto const ask = [&](std::string const& id, std::string const& document, int64_t time) {
        write(ChatMessage {.id = "q_" + id,
            .thread_id = "t_old",
            .role = "user",
            .content = "And " + id + "?",
            .created_at_ms = time});
        write(ChatMessage {.id = "r_" + id,
            .thread_id = "t_old",
            .role = "assistant",
            .content = id,
            .citations = {{.artifact_id = document}},
            .created_at_ms = time});
    };
    ask("new", "doc_new", 3000);
    ask("old", "doc_old", 3001);

    auto const preview = preview_purge(*storage, {}, 2000, "", 2100);
    ASSERT_TRUE(preview) << preview.error().message;
    EXPECT_EQ(preview->sessions, 2U);
    EXPECT_THAT(preview->documents, testing::ElementsAre("quaggadocumentartifacts"));
    EXPECT_EQ(preview->answers, 1U);
    EXPECT_EQ(preview->decisions, 1U);
    EXPECT_EQ(gone(), "") << "It was only told";
    auto const told = [&](std::optional<int64_t> since_ms) {
        return records::serialize(preview_purge(*storage, {}, since_ms, "", std::nullopt).value());
    };
    EXPECT_EQ(told(std::nullopt), told(0)) << "Everything is counted, and not tried out";

    ASSERT_TRUE(gdpr_purge(*storage, {}, 2000, "", "", 2100));
    EXPECT_EQ(gone(),
        "a_new d_new doc_new e_new f_new fact_new link_new m_new meet_new p_new q_new r_new s_long s_new t_new");
    EXPECT_FALSE(file_holds("quagga"));
    auto const last_opened = storage->read({}, [](Connection& db) {
        return db.one<int64_t>("SELECT last_accessed_ms FROM document_artifacts WHERE artifact_id = 'doc_old'");
    });
    EXPECT_EQ(last_opened.value(), 1000);
}

// A repository tells only the name of a file that nobody had in front.
TEST_F(Purge, takes_of_a_forbidden_folder_the_edits_of_its_own_files)
{
    std::filesystem::path const diary = storage.home() / "diary";
    std::filesystem::path const lamp = storage.home() / "lamp";
    for (auto const& file : {diary / "may.md", lamp / "bills" / "may.md", lamp / "wick.c"}) {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << "text";
    }
    std::filesystem::create_directories(lamp / ".git");
    auto const work = [&](std::filesystem::path const& folder, int64_t time) {
        ASSERT_TRUE(save_activity_session(*storage,
            {.id = "in_" + folder.filename().native(),
                .origin_device_id = storage->hlc().device_id(),
                .workspace_path = folder,
                .start_time = time,
                .end_time = time + 100}));
    };
    auto const edit = [&](std::string const& id, std::string const& file, int64_t time, std::string_view device,
                          std::optional<std::string> const& document = {}) {
        write(WorkAction {.action_id = id,
            .artifact_id = document,
            .action_kind = WorkActionKind::EditedFile,
            .summary = "Edited " + file + " (+1/-0 lines)",
            .timestamp_ms = time,
            .hlc_timestamp = protocol::format_hlc(uint64_t(time), 0, device)});
    };
    std::string const here = storage->hlc().node();
    work(diary, 500);
    edit("deleted since", "april.md", 550, here);
    edit("elsewhere", "april.md", 550, "another0");
    edit("known elsewhere", "may.md", 550, here, "doc_old");
    work(lamp, 700);
    edit("of the folder", "may.md", 750, here);
    edit("beside it", "wick.c", 750, here);
    edit("of another time", "may.md", 900, here);

    for (std::filesystem::path const& folder : {diary, lamp / "bills"})
        ASSERT_TRUE(purge_unwanted(*storage, unwanted_by({folder, rules::PrivacyRuleKind::TitleKeyword})));
    EXPECT_EQ(gone(), "deleted since in_diary of the folder");
}

TEST_F(Purge, leaves_no_trace_of_a_time)
{
    ASSERT_TRUE(gdpr_purge(*storage, {}, 2000, "", ""));
    EXPECT_EQ(row_counts(), one_of_each);
    EXPECT_FALSE(file_holds("quagga"));
}

TEST_F(Purge, takes_a_whole_vault_and_leaves_others_in_the_same_file)
{
    ActivitySession elsewhere {.id = "s_work", .vault_id = "work", .app_name = "Editor", .window_title = "Plans"};
    ASSERT_TRUE(save_activity_session(*storage, elsewhere));
    auto const receipt = gdpr_purge(*storage, {}, std::nullopt, " ", "");
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(receipt->purged_sessions, 2U);
    EXPECT_EQ(receipt->purged_embeddings, 10U);
    EXPECT_EQ(row_counts(), "1 activity_sessions, 1 session_fts, ");
    EXPECT_FALSE(file_holds("heron"));
}

TEST_F(Purge, takes_along_what_the_graph_tells_of_a_document)
{
    write(KgEntity {
        .entity_id = "doc:doc_old", .canonical_name = "Birds", .entity_type = "Document", .summary = "A heron"});
    ASSERT_TRUE(forget_record(*storage, {}, RecordKind::Document, "doc_old"));
    EXPECT_EQ(storage
                  ->read({},
                      [](Connection& db) {
                          return db.one<int>("SELECT COUNT(*) FROM kg_entities WHERE entity_id = 'doc:doc_old'");
                      })
                  .value(),
        0);
}

// Other computers have the same description, which was written after what is gone.
TEST_F(Purge, tells_others_that_a_person_is_described_no_more)
{
    for (char const* id : {"ann", "ben"})
        write(KgEntity {.entity_id = id, .canonical_name = id, .entity_type = "Person", .summary = "Saw a quagga"});
    write(KgRelation {
        .relation_id = "in the new", .source_id = "ann", .target_id = "ben", .origin_artifact_id = "doc_new"});
    write(KgRelation {
        .relation_id = "in the old", .source_id = "ann", .target_id = "ben", .origin_artifact_id = "doc_old"});
    std::string const before = storage->hlc().now();
    ASSERT_TRUE(forget_record(*storage, {}, RecordKind::Document, "doc_new").value());
    auto const told = storage->read({}, [&](Connection& db) {
        return db.one<int>("SELECT COUNT(*) FROM kg_entities WHERE entity_type = 'Person' AND summary IS NULL "
                           "AND updated_at_ms > 0 AND updated_at_hlc > ?1",
            before);
    });
    EXPECT_EQ(told.value(), 2);

    // Nor do what two projects use and what one of them has said of it stay together.
    write(KgEntity {
        .entity_id = "tool", .canonical_name = "gedit", .entity_type = "Dependency", .summary = "Used in Extinct"});
    for (char const* project : {"e_new", "e_old"})
        write(KgRelation {.relation_id = std::string("uses ") + project, .source_id = project, .target_id = "tool"});
    ASSERT_TRUE(gdpr_purge(*storage, {}, std::nullopt, "Extinct", ""));
    auto const left = storage->read({}, [](Connection& db) {
        return db.one<std::string>("SELECT COALESCE(summary, 'undescribed') FROM kg_entities WHERE entity_id = 'tool'");
    });
    EXPECT_EQ(left.value(), "undescribed");
}

TEST_F(Purge, takes_those_questions_out_of_the_log_that_tell_of_a_document)
{
    struct {
        char const* event;
        std::string asked;
        std::string end;
        bool stays;
    } const entries[] = {
        {"MCP_TOOL_INVOKED", "Who paints the pier?", " bytes=3 " + marks_of_shown({"doc_old", "/home/ann/pier"}), true},
        {"MCP_TOOL_INVOKED", "Which are left?", " bytes=3 " + marks_of_shown({"doc_old", "doc_new"}), false},
        {"MCP_TOOL_INVOKED", "What did it say before?", " " + marks_of_shown({"/home/ann/quaggadocumentplaces"}),
            false},
        {"MCP_TOOL_INVOKED", "Where is QuaggaDocumentArtifacts?", " " + marks_of_shown({}), false},
        {"MCP_TOOL_INVOKED", "Are there quaggadocumentartifactsandmore?", " " + marks_of_shown({}), true},
        {"MCP_TOOL_INVOKED", "Asked of a version that noted no documents=", " bytes=3", false},
        {"MCP_TOOL_REFUSED", "What is this?", "", true},
    };
    for (auto const& entry : entries)
        ASSERT_TRUE(append_audit_event(*storage, {}, entry.event, "asked=\"" + entry.asked + "\"" + entry.end));
    ASSERT_TRUE(forget_record(*storage, {}, RecordKind::Document, "doc_new").value());
    (void)audit_head();
    auto const chain = storage->read({}, [](Connection& db) { return read_audit_chain(db, VaultId()); }).value();
    for (auto const& entry : entries) {
        bool const stays =
            std::ranges::any_of(chain, [&](AuditEntry const& one) { return text::contains(one.summary, entry.asked); });
        EXPECT_EQ(stays, entry.stays) << entry.asked;
    }
}

TEST_F(Purge, takes_the_words_of_a_decision_out_of_the_log)
{
    write(DecisionOrNote {.id = "sale",
        .vault_id = "personal",
        .title = "Sell the boat",
        .content = "In spring",
        .summary = "In spring"});
    for (char const* const summary :
        {"asked=\"query: a heron\"", "asked=\"content: In spring, title: Sell the boat\" title='Sell the boat'"})
        ASSERT_TRUE(append_audit_event(*storage, {}, "MCP_TOOL_INVOKED", summary));
    ASSERT_TRUE(forget_record(*storage, {}, RecordKind::Decision, "sale").value());
    auto const chain = storage->read({}, [](Connection& db) { return read_audit_chain(db, VaultId()); }).value();
    std::string log;
    for (AuditEntry const& entry : chain)
        log += entry.summary + "\n";
    EXPECT_THAT(log, testing::HasSubstr("a heron"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("spring")));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("boat")));
}

TEST_F(Purge, takes_along_what_was_put_aside_in_that_time)
{
    auto const told = [&](std::optional<int64_t> since_ms) {
        return preview_purge(*storage, {}, since_ms, "", std::nullopt).value().sessions;
    };
    uint64_t const lately = told(1500), ever = told(std::nullopt);
    for (int64_t const time : {1000, 2000})
        ASSERT_TRUE(save_activity_session(
            *storage, {.id = std::to_string(time), .vault_id = "quarantine", .start_time = time, .end_time = time}));
    EXPECT_EQ(told(1500), lately + 1);
    EXPECT_EQ(told(std::nullopt), ever + 2);
    ASSERT_TRUE(gdpr_purge(*storage, {}, 1500, "", ""));
    EXPECT_EQ(storage->read({},
                  [](Connection& db) {
                      return db.one<std::string>(
                          "SELECT GROUP_CONCAT(id) FROM activity_sessions WHERE vault_id = 'quarantine'");
                  }),
        "1000");
}

TEST_F(Purge, takes_what_is_unwanted_from_what_was_put_aside_too)
{
    ASSERT_TRUE(save_activity_session(
        *storage, {.id = "aside", .vault_id = "quarantine", .app_name = "Chess", .window_title = "A game"}));
    auto const rule = rules::PublishedPrivacyRule {"chess", rules::PrivacyRuleKind::Executable};
    EXPECT_EQ(preview_privacy_rule(*storage, rule)->sessions, 1U);
    EXPECT_EQ(purge_unwanted(*storage, unwanted_by(rule)).value(), 1U);
}

TEST_F(Purge, waits_for_the_end_of_a_legal_hold)
{
    ASSERT_TRUE(save_activity_session(
        *storage, {.id = "s_aside", .vault_id = "quarantine", .app_name = "editor", .window_title = "Plans"}));
    std::string const before = row_counts();
    ASSERT_TRUE(storage->write_system([](Connection& system) {
        return system.run("INSERT INTO local_legal_holds (hold_id, vault_id, applied_at) VALUES ('h', 'personal', 0)");
    }));
    EXPECT_EQ(gdpr_purge(*storage, {}, std::nullopt, "", "").error().message,
        "LEGAL_HOLD_ACTIVE: Cannot execute gdpr_cascading_purge on vault 'personal' while an active legal hold is "
        "enforced.");
    EXPECT_EQ(row_counts(), before);
    EXPECT_EQ(purge_unwanted(*storage, unwanted_by({"editor"})).value(), 0U);
    EXPECT_EQ(crypto_shred(*storage, {}).error().message,
        "Cannot execute cryptographic shredding for vault 'personal': active legal hold prevents erasure.");
}

TEST_F(Purge, destroys_a_key_with_all_that_it_sealed)
{
    std::string const sealed =
        storage
            ->read({},
                [](Connection& db) {
                    return db.one<std::string>("SELECT title FROM decisions_and_notes WHERE id = 'd_old'");
                })
            .value();
    EXPECT_EQ(storage->cipher({})->open("d_old", sealed).value(), "herondecisionsandnotes");
    auto const other_program = Storage::open({.database = storage.database_path()}).value();
    ASSERT_TRUE(other_program->cipher({})); // from now on it remembers the key

    auto const receipt = crypto_shred(*storage, {});
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(row_counts(), "");
    EXPECT_EQ(gone(), "vault:personal:gen:2");
    EXPECT_EQ(audit_head(),
        receipt->audit_entry_hash
            + " Executed GDPR Art. 17 Crypto-Shredding on vault 'personal': rotated DEK to generation #2; wiped 2 "
              "sessions, 2 focus blocks, 10 Int8 vectors");
    EXPECT_FALSE(file_holds("quagga"));
    EXPECT_EQ(storage->cipher({})->open("d_old", sealed).error().code, ErrorCode::Unreadable);

    ASSERT_TRUE(save_activity_session(*other_program, {.id = "s", .app_name = "x", .window_title = "After"}));
    storage.reopen();
    auto const after = list_sessions_overlapping(*storage, {}, 0, 1, 9);
    ASSERT_TRUE(after) << after.error().message;
    EXPECT_EQ(after->at(0).window_title, "After");
}

TEST_F(Purge, erases_a_vault_whose_file_cannot_be_made_smaller)
{
    ASSERT_TRUE(storage->write({}, [](Connection& db) -> Result<void> {
        sqlite3_limit(db.handle(), SQLITE_LIMIT_ATTACHED, 0); // stops the engine where a full disk would
        return {};
    }));
    EXPECT_EQ(storage->compact({}).error().code, ErrorCode::Database);
    auto const receipt = crypto_shred(*storage, {});
    EXPECT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(row_counts(), "");
    EXPECT_FALSE(file_holds("quagga"));
}

TEST_F(Purge, tells_when_only_the_key_is_left_and_destroys_it_then)
{
    auto const run = [&](char const* sql) {
        ASSERT_TRUE(storage->write_system([&](Connection& system) { return system.execute(sql); }));
    };
    run("CREATE TRIGGER full BEFORE UPDATE ON vault_profiles BEGIN SELECT RAISE(FAIL, 'no'); END");
    EXPECT_THAT(crypto_shred(*storage, {}).error().message, testing::StartsWith("All is erased, but"));
    EXPECT_EQ(row_counts(), "");
    SecretBytes const former = storage->cipher({})->key().copy();
    run("DROP TRIGGER full");
    EXPECT_TRUE(crypto_shred(*storage, {}));
    EXPECT_FALSE(storage->cipher({})->key() == former);
}

TEST_F(Purge, what_others_write_while_a_key_is_destroyed_can_be_read)
{
    auto const other_program = Storage::open({.database = storage.database_path()}).value();
    std::atomic<bool> is_done = false;
    auto const work = [&](Storage& program, std::string const& name) {
        for (int i = 0; !is_done; ++i) {
            EXPECT_TRUE(save_activity_session(program, {.id = name + std::to_string(i), .app_name = "x"}));
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    };
    std::thread here([&] { work(*storage, "here"); });
    std::thread there([&] { work(*other_program, "there"); });
    for (int i = 0; i < 3; ++i) {
        auto const receipt = crypto_shred(*storage, {});
        EXPECT_TRUE(receipt) << receipt.error().message;
    }
    is_done = true;
    here.join();
    there.join();
    auto const sessions = list_sessions_overlapping(*other_program, {}, 0, 1, 99'999);
    EXPECT_TRUE(sessions) << sessions.error().message;
}

TEST_F(Purge, destroys_a_key_with_what_was_only_put_aside_under_it)
{
    ASSERT_TRUE(save_activity_session(*storage, {.id = "s_aside", .vault_id = "quarantine", .window_title = "Plans"}));
    auto const hold = [&](char const* sql) {
        ASSERT_TRUE(storage->write_system([&](Connection& system) { return system.execute(sql); }));
    };
    hold("INSERT INTO local_legal_holds (hold_id, vault_id, applied_at) VALUES ('h', 'quarantine', 0)");
    std::string const before = row_counts();
    EXPECT_EQ(crypto_shred(*storage, {}).error().code, ErrorCode::Invalid);
    EXPECT_EQ(row_counts(), before);
    hold("DELETE FROM local_legal_holds");
    EXPECT_EQ(crypto_shred(*storage, {})->purged_sessions, 3U);
    EXPECT_EQ(row_counts(), "");
}

TEST_F(Purge, lets_a_vault_begin_anew_whose_own_key_is_destroyed)
{
    VaultProfile const team {.vault_id = "space:team"};
    auto const save = [&] {
        return save_activity_session(*storage, {.id = "s", .vault_id = "space:team", .window_title = "Plans"});
    };
    ASSERT_TRUE(upsert_vault_profile(*storage, team));
    ASSERT_TRUE(save());
    auto const receipt = crypto_shred(*storage, VaultId("space:team"));
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_EQ(receipt->purged_sessions, 1U);
    EXPECT_FALSE(storage->has_database(VaultId("space:team")).value());
    EXPECT_FALSE(save()) << "without a key";
    ASSERT_TRUE(upsert_vault_profile(*storage, team));
    EXPECT_TRUE(save());
    EXPECT_EQ(list_sessions_overlapping(*storage, {}, 0, 9999, 9).value().size(), 2U);
}
