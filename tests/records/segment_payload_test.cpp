#include "base/text.h"
#include "records/record.h"
#include "records/segment_payload.h"
#include "records/standup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::records;
using testing::ElementsAre;
using testing::HasSubstr;

static std::vector<ActivitySession> two_sessions()
{
    ActivitySession first {.id = "s1",
        .vault_id = "v",
        .hlc_timestamp = "h1",
        .app_name = "A",
        .executable_path = "B",
        .app_category = AppCategory::Writing,
        .window_title = "C",
        .file_path = "D",
        .is_uwp = true,
        .start_time = 5};
    ActivitySession second = first;
    second.id = "s2";
    second.hlc_timestamp.reset();
    second.app_category = AppCategory::General;
    second.project_name = "D";
    return {first, second};
}

TEST(SegmentPayload, sessions_share_their_texts_and_come_back_whole)
{
    std::vector<ActivitySession> const sessions = two_sessions();
    SessionDictionary dictionary;
    ColumnarSessions const columns = encode_columnar_sessions(sessions, dictionary);
    EXPECT_THAT(dictionary.texts(), ElementsAre("", "A", "B", "C", "D"));
    EXPECT_THAT(columns.categories, ElementsAre(6, 5));
    EXPECT_THAT(columns.project_names, ElementsAre(0, 4));

    std::string const json = serialize(columns);
    auto const read = deserialize<ColumnarSessions>(json);
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_EQ(decode_columnar_sessions(*read, dictionary.texts(), "v").value(), sessions);

    ColumnarSessions damaged = columns;
    damaged.categories = {200};
    damaged.file_paths = {99, 0};
    auto const repaired = decode_columnar_sessions(damaged, dictionary.texts(), "v").value();
    EXPECT_EQ(repaired[0].app_category, AppCategory::General);
    EXPECT_EQ(repaired[0].file_path, std::nullopt);
    damaged.end_times.pop_back();
    EXPECT_FALSE(decode_columnar_sessions(damaged, dictionary.texts(), "v"));
}

TEST(SegmentPayload, older_and_newer_writers_are_understood)
{
    VbzPayload payload {.vault_id = "v", .tombstones = {{.entity_id = "e"}}};
    payload.decisions_and_notes =
        pack_memory_carriers({{.id = "d"}}, {{.fact_id = "f1", .vault_id = "v", .subject = "x", .hlc_timestamp = "h"}},
            {{.proc_id = "p1", .vault_id = "v", .playbook_title = "Release"}});
    std::string const json = serialize(payload);
    EXPECT_THAT(json,
        HasSubstr(R"("id":"__sync_sf:f1","vaultId":"v","projectId":null,"projectName":null,"title":"x",)"
                  R"("content":"{\"factId\":\"f1\")"));
    auto const read = deserialize<VbzPayload>(json);
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_EQ(serialize(*read), json);

    struct Case {
        std::string_view from;
        std::string_view to;
        std::string_view error; // empty when it reads
    };
    Case const cases[] = {
        {R"("chat_threads":[],)", "", ""},
        {R"("chat_threads":[],)", R"("later":{"a":[1]},)", ""},
        {R"("focus_blocks":[],)", "", "missing field `focus_blocks`"},
        {R"("chat_threads":[],)", R"("vault_id":"v",)", "duplicate field `vault_id`"},
        {R"("created_at_ms":0)", R"("created_at_ms":0.5)", "invalid type"},
    };
    for (auto const& [from, to, error] : cases) {
        auto const changed = deserialize<VbzPayload>(text::replace_all(json, from, to));
        EXPECT_EQ(changed.has_value(), error.empty()) << to;
        EXPECT_THAT(changed ? "" : changed.error().message, HasSubstr(error));
    }
}

// Each record has its own idea of what may be missing, as an object and as a list.
TEST(RecordJson, tells_what_is_missing)
{
    struct Case {
        Result<void> (*read)(std::string_view);
        std::string_view json;
        std::string_view error;
    };
    static auto const decision = [](std::string_view json) -> Result<void> {
        TRY(deserialize<DecisionOrNote>(json));
        return {};
    };
    static auto const block = [](std::string_view json) -> Result<void> {
        TRY(deserialize<FocusBlock>(json));
        return {};
    };
    static auto const relation = [](std::string_view json) -> Result<void> {
        TRY(deserialize<KgRelation>(json));
        return {};
    };
    Case const cases[] = {
        {decision, R"({"id":"d","title":"","content":"","createdAt":1})", ""},
        {decision, R"({"id":"d","title":"","content":"","createdAt":1,"vaultId":null})", "invalid type: null"},
        {decision, R"(["d","v",null,null,"","","decision","[]",null,"{}",1])", ""},
        {decision, R"(["d"])", "invalid length 4, expected struct DecisionOrNote with 13 elements"},
        {block, R"(["b","v",null,null,null,"Coding","app"])", "invalid length 10, expected struct FocusBlock with 20"},
        {relation, R"(["r","v","a","b","t",1,2,null,null,null])",
            "invalid length 10, expected struct KgRelation with 11 elements"},
    };
    for (auto const& [read, json, error] : cases) {
        auto const result = read(json);
        EXPECT_EQ(result.has_value(), error.empty()) << json;
        EXPECT_THAT(result ? "" : result.error().message, HasSubstr(error));
    }
}

TEST(RecordJson, settings_and_reports_have_their_own_spellings)
{
    auto const read = deserialize<SyncConfiguration>(
        R"({"provider":"r2","schedule":"periodic_1_hour","autoSyncOnLock":true,"autoCompaction":false})");
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_THAT(serialize(*read), HasSubstr(R"({"provider":"s3","schedule":"periodic1Hour","localBackupDir":null,)"));
    EXPECT_THAT(deserialize<SyncProviderKind>(R"("Webdav")").error().message,
        HasSubstr("expected one of `GoogleDrive`, `googleDrive`, `google_drive`, `OneDrive`"));

    EXPECT_EQ(project_summaries_to_json({{.project_name = "Apollo", .working_tree_diffs = {{.file_path = "a"}}}}),
        R"([{"achievements":[],"commitMessages":[],"durationSeconds":0,"gitBranch":null,"projectName":"Apollo",)"
        R"("stagedNotes":[],"touchedFiles":[],"workingTreeDiffs":[{"diffSnippet":null,"filePath":"a","linesAdded":0,)"
        R"("linesRemoved":0}],"workspacePath":null}])");
}
