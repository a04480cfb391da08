#include "base/json/reader.h"
#include "daemon/care/compliance_status.h"
#include "daemon/care/gdpr_export.h"
#include "platform/files.h"
#include "storage/activity/sessions.h"
#include "storage/conversations/chats.h"
#include "storage/documents/documents.h"
#include "storage/erasure/purge.h"
#include "storage/vaults/vault_keys.h"
#include "support/command_test.h"
#include "support/documents.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using testing::HasSubstr;

struct ComplianceCommands : test::CommandTest {
    void store_session(std::string const& id)
    {
        ASSERT_TRUE(storage::save_activity_session(daemon->storage(),
            {.id = id,
                .app_name = "Editor",
                .window_title = "plan \"B\".md",
                .project_name = "Harbour",
                .duration_seconds = 90}));
    }
};

TEST_F(ComplianceCommands, everything_recorded_can_be_taken_along)
{
    for (int i = 0; i < 501; ++i)
        store_session("s" + std::to_string(i));
    ASSERT_TRUE(storage::save_chat_thread(
        daemon->storage(), {.id = "t1", .title = "Ferries", .model_name = "extractive-synthesizer"}));
    ASSERT_TRUE(storage::append_chat_message(
        daemon->storage(), {.id = "m1", .thread_id = "t1", .role = "user", .content = "When?", .created_at_ms = 7}));
    records::DocumentArtifact overview = test::artifact("overview");
    overview.file_path_or_url = "vembra://project/harbour";
    ASSERT_TRUE(storage::save_document_artifact(daemon->storage(), overview));

    std::string const exported = answer("export_gdpr_archive", "{}").value();
    EXPECT_THAT(exported, testing::StartsWith("\"{\\n  \\\"exportedAtMs\\\": "));
    auto const archive = records::deserialize<daemon::compliance::GdprExportArchive>(
        records::deserialize<std::string>(exported).value());
    ASSERT_TRUE(archive) << archive.error().message;
    EXPECT_EQ(archive->total_sessions, 501U);
    EXPECT_EQ(archive->sessions.at(7).window_title, "plan \"B\".md");
    EXPECT_EQ(archive->chat_messages.at(0).content, "When?");
    EXPECT_EQ(archive->document_artifacts.at(0).artifact_id, "overview");

    std::string const report =
        records::deserialize<std::string>(answer("export_gdpr_archive", R"({"format": "MD"})").value()).value();
    EXPECT_THAT(report, HasSubstr("- **Compliance Mode:** Standard\n"));
    EXPECT_THAT(
        report, HasSubstr("- **Editor** | `plan \"B\".md` | 2 mins | Category: `General` | Project: `Harbour`\n"));
    EXPECT_THAT(
        report, HasSubstr("\n\n_... and 1 more sessions in raw data._\n\n\n## 2. Deep Work Focus Blocks\n\n\n## 3."));
    EXPECT_THAT(report,
        HasSubstr("### Thread: Ferries (Model: OfflineExtractive, `extractive-synthesizer`)\n\n**user** (7)\nWhen?\n"));
    EXPECT_THAT(
        report, HasSubstr("`[DATA_EXPORTED]` GDPR Art. 20 export generated in format: json (sessions: 501) | Hash: `"));
}

TEST_F(ComplianceCommands, a_purge_whose_limit_is_mistaken_erases_nothing)
{
    store_session("s1");
    for (char const* arguments : {R"({"projectName": " "})", R"({"project_name": "Harbour"})",
             R"({"project": "Harbour"})", R"({"sinceMs": 1767225600})", R"({"sinceMs": 1767225600000)", R"("Harbour")"})
        EXPECT_EQ(answer("gdpr_purge_data", arguments).error().code, ErrorCode::Invalid) << arguments;
    EXPECT_THAT(answer("gdpr_purge_data", "{}").value(), HasSubstr(R"("purgedSessions":1)"));
}

TEST_F(ComplianceCommands, a_purge_is_followed_by_the_new_state)
{
    store_session("s1");
    auto const receipt = answer("gdpr_purge_data", R"({"projectName": "harbour", "sinceMs": null})");
    ASSERT_TRUE(receipt) << receipt.error().message;
    EXPECT_THAT(*receipt,
        testing::StartsWith(R"({"vaultId":"personal","purgedSessions":1,"purgedFocusBlocks":0,)"
                            R"("purgedEmbeddings":0,"tombstonesEmitted":1,"cryptoShredded":false,)"
                            R"("newKeyGeneration":null,"elapsedMs":)"));
    ASSERT_EQ(events.emitted.size(), 2U);
    EXPECT_EQ(events.emitted[0].first, "compliance-state-changed");
    EXPECT_EQ(events.emitted[1].first, "privacy-state-changed");
    EXPECT_EQ(events.emitted[0].second["vaultProfile"]["vaultId"], "personal");

    auto const status =
        records::deserialize<daemon::ComplianceStatusSnapshot>(answer("get_compliance_status", "{}").value());
    ASSERT_TRUE(status) << status.error().message;
    EXPECT_EQ(status->tombstone_count, 2U); // of the session and of the project
    EXPECT_EQ(status->oplog_pending_count, 1U);
    EXPECT_TRUE(status->audit_verification.valid && status->dek_in_memory && !status->workstation_locked);
    EXPECT_EQ(status->recent_audit_entries.at(0).event_type, "GDPR_ART17_CASCADING_PURGE");
    EXPECT_EQ(status->space_savings_percent, 75);
}

TEST_F(ComplianceCommands, no_backup_brings_back_a_memory_whose_key_is_destroyed)
{
    store_session("s1");
    std::string const backup = home.path() / "memory.vbz";
    std::string const export_it = R"({"destinationPath": ")" + backup + "\"}";
    std::string const import_it = R"({"filePath": ")" + backup + "\"}";
    ASSERT_TRUE(answer("export_vbz_backup", export_it));
    // Nobody needs the passphrase for that.
    ASSERT_TRUE(answer("wrap_vault_key", R"({"passphrase": "four ferries at the pier"})"));
    daemon->storage().keys().forget_all();
    events.emitted.clear();
    auto const shredded = answer("crypto_shred_memory", "{}");
    ASSERT_TRUE(shredded) << shredded.error().message;
    auto const receipt = records::deserialize<storage::GdprPurgeReceipt>(*shredded).value();
    EXPECT_TRUE(receipt.crypto_shredded);
    EXPECT_EQ(receipt.purged_sessions, 1U);
    EXPECT_EQ(receipt.new_key_generation, 2U);
    ASSERT_EQ(events.emitted.size(), 3U);
    EXPECT_EQ(events.emitted[0].first, "compliance-state-changed");
    EXPECT_EQ(events.emitted[0].second["auditVerification"]["headHash"], receipt.audit_entry_hash);
    EXPECT_EQ(events.emitted[1].first, "privacy-state-changed");
    EXPECT_EQ(events.emitted[2].second["isKeyWrapped"], false);
    EXPECT_THAT(
        answer("import_vbz_backup", import_it).error().message, HasSubstr("permanently unrecoverable by design"));

    store_session("s2");
    ASSERT_TRUE(answer("export_vbz_backup", export_it));
    EXPECT_TRUE(answer("import_vbz_backup", import_it));
}

TEST_F(ComplianceCommands, a_document_whose_edit_was_undone_survives_a_backup_from_before)
{
    std::filesystem::path const plan = home.path() / "plan.txt";
    std::string const backup = home.path() / "memory.vbz";
    auto const save = [&](std::string_view text) {
        ASSERT_TRUE(platform::replace_file(plan, bytes_of(text)));
        ASSERT_TRUE(answer("ingest_document_path", nlohmann::json {{"filePath", plan.string()}}.dump()));
    };
    save("The ferry leaves at noon from pier four.");
    ASSERT_TRUE(answer("export_vbz_backup", nlohmann::json {{"destinationPath", backup}}.dump()));
    save("The ferry leaves at six from pier nine.");
    save("The ferry leaves at noon from pier four.");
    ASSERT_TRUE(answer("import_vbz_backup", nlohmann::json {{"filePath", backup}}.dump()));
    auto const found = call("search_document_passages", {{"query", "ferry"}, {"limit", 9}});
    ASSERT_EQ(found.size(), 1U) << found;
    EXPECT_THAT(found[0]["snippet"].get<std::string>(), HasSubstr("noon"));
}

TEST_F(ComplianceCommands, a_backup_can_be_read_although_another_program_has_replaced_the_key)
{
    ASSERT_TRUE(
        storage::crypto_shred(*storage::Storage::open({.database = home.path() / "data" / "vembra.db"}).value(), {}));
    store_session("s1");
    std::string const backup = home.path() / "memory.vbz";
    ASSERT_TRUE(answer("export_vbz_backup", R"({"destinationPath": ")" + backup + "\"}"));
    daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    auto const restored = answer("import_vbz_backup", R"({"filePath": ")" + backup + "\"}");
    EXPECT_TRUE(restored) << restored.error().message;
}

TEST_F(ComplianceCommands, work_that_goes_on_brings_back_nothing_erased)
{
    for (std::string const project : {"Harbour", "Lighthouse", "Ferries"})
        ASSERT_TRUE(storage::save_activity_session(
            daemon->storage(), {.id = project, .app_name = "Editor", .project_name = project, .duration_seconds = 90}));
    auto const key = daemon->open_vault().value().key;
    daemon->worker().add([&, key]() -> Result<void> {
        while (daemon->active_vault().key == key) // until the erasure has begun
            std::this_thread::yield();
        return storage::save_activity_session(daemon->storage(), {.id = "late", .app_name = "Editor"});
    });
    int described = 0;
    daemon->projects().extract_all(
        [&](auto const&) { described += answer("crypto_shred_memory", "{}").has_value(); }, {});
    daemon->worker().wait();
    EXPECT_EQ(described, 1);
    EXPECT_EQ(answer("list_all_project_intelligence", "{}").value(), "[]");
    EXPECT_EQ(storage::list_sessions_overlapping(daemon->storage(), {}, 0, now_ms(), 9)->size(), 0U);
}

TEST_F(ComplianceCommands, a_project_is_described_anew_once_a_document_of_it_is_forgotten)
{
    std::filesystem::path const folder = home.path() / "harbour";
    std::filesystem::create_directory(folder);
    std::ofstream(folder / "package.json") << R"({"dependencies": {"anchor": "1"}})";
    store_session("s1");
    daemon->upsert_project_git_metadata("Harbour", folder);
    records::DocumentArtifact plan = test::artifact("doc_1", "Plan");
    plan.project_name = "Harbour";
    ASSERT_TRUE(storage::save_document_artifact(daemon->storage(), plan));
    auto const dependencies = [&] {
        return daemon->storage()
            .read({},
                [](storage::Connection& db) {
                    return db.one<int64_t>("SELECT COUNT(*) FROM kg_relations WHERE relation_type = 'DEPENDS_ON'");
                })
            .value();
    };
    int described = 0;
    auto const describe = [&] { daemon->projects().extract_all([&](auto const&) { ++described; }, {}); };
    describe();
    describe();
    EXPECT_EQ(described, 1);
    int64_t const known = dependencies();
    EXPECT_GT(known, 0);
    ASSERT_TRUE(storage::forget_record(daemon->storage(), {}, storage::RecordKind::Document, "doc_1"));
    describe();
    describe();
    EXPECT_EQ(described, 2);
    EXPECT_EQ(dependencies(), known);
}

TEST_F(ComplianceCommands, work_that_began_before_an_erasure_ended_has_lost_its_key)
{
    daemon::ActiveVault const first = daemon->open_vault().value();
    std::optional<daemon::ActiveVault> during;
    daemon->worker().add([&]() -> Result<void> {
        while (daemon->active_vault().key == first.key)
            std::this_thread::yield();
        during = daemon->active_vault();
        return {};
    });
    ASSERT_TRUE(answer("crypto_shred_memory", "{}"));
    EXPECT_FALSE(first.key->holds_key());
    EXPECT_FALSE(during->key->holds_key());

    daemon::ActiveVault const later = daemon->open_vault().value();
    EXPECT_TRUE(later.key->holds_key());
    auto const other_program = storage::Storage::open({.database = home.path() / "data" / "vembra.db"}).value();
    ASSERT_TRUE(storage::crypto_shred(*other_program, {}));
    EXPECT_TRUE(daemon->open_vault());
    EXPECT_FALSE(later.key->holds_key());
}

TEST_F(ComplianceCommands, strict_rules_allow_no_cloud_model)
{
    auto const changed = answer("update_compliance_settings",
        R"({"complianceMode": "hipaaStrict", "retentionDays": 30, "allowCloudLlm": true})");
    ASSERT_TRUE(changed) << changed.error().message;
    EXPECT_THAT(*changed, HasSubstr(R"("complianceMode":"hipaaStrict","retentionDays":30,"allowCloudLlm":false)"));
    EXPECT_THAT(
        answer("verify_compliance_audit_chain", "{}").value(), HasSubstr(R"({"valid":true,"checkedEntries":2)"));
}
