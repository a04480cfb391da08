#include "base/text.h"
#include "protocol/hlc.h"
#include "records/record.h"
#include "storage/activity/focus_blocks.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using records::ActivitySession;
using records::WorkActionKind;

static ActivitySession session(std::string id, std::string title, int64_t start = 1000)
{
    return {.id = std::move(id),
        .vault_id = "personal",
        .app_name = "Editor",
        .window_title = std::move(title),
        .start_time = start,
        .end_time = start + 1};
}

class Activity : public testing::Test {
protected:
    std::string value(std::string const& sql)
    {
        return storage->read({}, [&](Connection& db) { return db.first<std::string>(sql); }).value().value_or("NULL");
    }
    std::string found(std::string_view question, bool broaden = false)
    {
        auto const answer = search_sessions_fts(*storage, {}, question, 10, broaden).value();
        std::vector<std::string> ids;
        for (ActivitySession const& one : answer)
            ids.push_back(one.id);
        return text::join(ids, " ");
    }
    WorkAction stored_action() { return list_work_actions(*storage, {}, {}, 0).value().at(0); }

    test::TemporaryStorage storage;
};

TEST_F(Activity, an_action_is_linked_once_its_session_and_document_are_there)
{
    WorkAction action {.action_id = "act_1",
        .session_id = "s1",
        .artifact_id = "doc_1",
        .vault_id = " ",
        .action_kind = WorkActionKind::EditedFile,
        .summary = "Edited a.txt",
        .lines_added = 3,
        .hlc_timestamp = "h1",
        .diff_patch = "+a"};
    ASSERT_TRUE(insert_work_action(*storage, action));
    EXPECT_EQ(stored_action().session_id, std::nullopt);
    EXPECT_EQ(
        value("SELECT action_kind FROM work_actions WHERE summary LIKE 'enc:v1:%' AND diff_patch LIKE 'enc:v1:%'"),
        "edited_file");

    ASSERT_TRUE(save_document_artifact(*storage, test::artifact("doc_1")));
    ASSERT_TRUE(save_activity_session(*storage, session("s1", "a.txt")));
    ASSERT_TRUE(insert_work_action(*storage, action));
    WorkAction later = action;
    later.session_id.reset();
    later.diff_patch = "";
    later.summary = "Edited again";
    later.action_kind = WorkActionKind::GitDiff;
    later.hlc_timestamp = "h2";
    ASSERT_TRUE(insert_work_action(*storage, later));
    action.summary = "Edited again";
    action.vault_id = "personal";
    EXPECT_EQ(stored_action(), action);

    ASSERT_TRUE(storage->write({}, [](Connection& db) { return erase_record(db, {}, RecordKind::Document, "doc_1"); }));
    EXPECT_EQ(stored_action().artifact_id, std::nullopt);
    ASSERT_TRUE(storage->write({}, [](Connection& db) { return erase_record(db, {}, RecordKind::Session, "s1"); }));
    EXPECT_EQ(value("SELECT COUNT(*) FROM work_actions"), "0");
    EXPECT_EQ(value("SELECT COUNT(*) FROM session_fts"), "0");
}

TEST_F(Activity, an_edit_is_kept_once_whoever_tells_of_it)
{
    for (auto const& [id, patch] : {std::pair("document", "@@ -1,1 +1,2 @@\n a\n+b"),
             std::pair("repository", "@@ -4,2 +4,3 @@\n x\n a\n+b"), std::pair("later", "@@ -2,1 +2,2 @@\n b\n+c")})
        ASSERT_TRUE(insert_work_action(*storage,
            {.action_id = id,
                .vault_id = "personal",
                .action_kind = WorkActionKind::EditedFile,
                .summary = "Edited a.txt (+1/-0 lines)",
                .lines_added = 1,
                .diff_patch = patch}));
    EXPECT_EQ(value("SELECT group_concat(action_id) FROM work_actions"), "document,later");
}

TEST_F(Activity, a_session_is_sealed_searchable_and_written_again_in_place)
{
    ActivitySession first = session("s1", "Budget.xlsx");
    first.origin_device_id = "dev_1";
    first.project_name = " Apollo ";
    first.file_path = "/home/ann/Budget.xlsx";
    ASSERT_TRUE(save_activity_session(*storage, first));
    EXPECT_EQ(value("SELECT p.name FROM activity_sessions s JOIN projects p ON p.id = s.project_id"), "Apollo");
    EXPECT_THAT(
        value("SELECT window_title || file_path FROM activity_sessions"), testing::Not(testing::HasSubstr("udget")));

    ActivitySession second = session("s1", "Plan.docx");
    second.project_name = "Desktop"; // everybody has one
    ASSERT_TRUE(save_activity_session(*storage, second));
    EXPECT_EQ(value("SELECT project_id FROM activity_sessions WHERE project_id IS NOT NULL"), "NULL");
    EXPECT_EQ(value("SELECT COUNT(*) FROM session_fts"), "1");
    second.origin_device_id = "dev_1";
    auto const loaded = storage->read({}, [](Connection& db, ColumnCipher const& cipher) {
        return load_by_ids<ActivitySession>(db, cipher, {"s1", "s2"});
    });
    second.hlc_timestamp = value("SELECT hlc_timestamp FROM activity_sessions");
    EXPECT_TRUE(protocol::parse_hlc(*second.hlc_timestamp)); // from the write, because the session came without one
    EXPECT_EQ(loaded.value(), std::vector {second});
}

TEST_F(Activity, sessions_are_found_by_what_their_windows_showed)
{
    ActivitySession with_project = session("project", "notes", 3000);
    with_project.project_name = "My-Project";
    with_project.browser_url = "https://example.org/budget-plan";
    for (ActivitySession const& one : {session("old", "Budget plan", 1000), session("new", "Budget plan", 2000),
             session("plans", "Budget plans 2030", 500), with_project})
        ASSERT_TRUE(save_activity_session(*storage, one));
    EXPECT_EQ(found("budget plan"), "new old project plans"); // the whole phrase first, then the newest
    EXPECT_EQ(found("\"budget plan\""), "new old project");
    EXPECT_EQ(found("2030 zebra"), "");
    EXPECT_EQ(found("2030 zebra", true), "plans");
    EXPECT_EQ(found("myproject"), "");
    EXPECT_EQ(found("myproject", true), "project");
    EXPECT_EQ(found("udget pla"), "new old plans"); // newest first, as it stands in the texts
    EXPECT_EQ(found("?a"), "");
}

TEST_F(Activity, a_focus_block_is_found_by_its_words_and_time_and_named_by_its_sessions)
{
    ASSERT_TRUE(save_activity_session(*storage, session("s1", "Budget")));
    FocusBlock block {.id = "b1",
        .touched_files = {"auth-service.md"},
        .session_ids = {"s1", "unknown"},
        .start_time = 1'700'000'000, // seconds, as early versions wrote
        .end_time = 1'700'000'600,
        .summary_text = "Wrote the plan"};
    FocusBlock later = block;
    later.id = "b2";
    later.touched_files.clear();
    later.start_time = later.end_time = 1'700'001'000'000;
    ASSERT_TRUE(save_focus_blocks(*storage, {block, later}, "dev_1", "stamp"));
    EXPECT_EQ(value("SELECT focus_block_id FROM activity_sessions"), "b2");

    later.vault_id = "work"; // it stays where it is, and readable
    ASSERT_TRUE(save_focus_blocks(*storage, {later}, "dev_2", "stamp"));
    EXPECT_EQ(value("SELECT group_concat(DISTINCT vault_id) FROM focus_blocks"), "personal");

    auto const found = [&](std::string_view question, std::optional<int64_t> start, std::optional<int64_t> end) {
        auto const blocks = storage->read({}, [&](Connection& db, ColumnCipher const& cipher) {
            return load_focus_blocks(db, cipher, question, start, end, 8);
        });
        std::string ids;
        for (FocusBlock const& one : blocks.value())
            ids += one.id + " ";
        return ids;
    };
    EXPECT_EQ(found("What did I work on today?", {}, {}), "");
    EXPECT_EQ(found("What did I do with the auth-service?", {}, {}), "b1 ");
    EXPECT_EQ(found("auth-service", 1'700'000'600'000, {}), "b1 b2 ");
    EXPECT_EQ(found("recap this week", 1'700'000'600'001, {}), "b2 ");
    EXPECT_EQ(found("recap this week", {}, 1'700'000'999'999), "b1 ");
}

TEST_F(Activity, json_has_its_own_names_for_the_kinds_of_actions)
{
    std::string const json =
        R"([{"actionId":"a","sessionId":null,"artifactId":null,"vaultId":"v","actionKind":"gitDiff",)"
        R"("summary":"s","linesAdded":0,"linesRemoved":4294967295,"timestampMs":-1,)"
        R"("hlcTimestamp":"h","diffPatch":null}])";
    auto const actions = records::deserialize<std::vector<WorkAction>>(json);
    EXPECT_EQ(records::serialize(actions.value()), json);
    EXPECT_THAT(
        records::deserialize<std::vector<WorkAction>>(text::replace_all(json, "gitDiff", "git_diff")).error().message,
        testing::HasSubstr("unknown variant `git_diff`, expected one of `readDocument`, `editedFile`, `gitDiff`, "
                           "`viewportCapture`"));
    EXPECT_THAT(records::deserialize<WorkAction>(R"(["a"])").error().message, testing::HasSubstr("invalid length 3"));
    EXPECT_THAT(
        records::serialize(session("s", "t")), testing::HasSubstr(R"("appCategory":"General","windowTitle":"t")"));
}
