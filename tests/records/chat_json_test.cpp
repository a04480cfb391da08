#include "base/text.h"
#include "records/chat.h"
#include "records/record.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits>

using namespace vembra;
using namespace vembra::records;
using testing::HasSubstr;

static ChatMessage message()
{
    ChatCitation cited {.citation_index = 1, .source_kind = "pdf", .score = 0.97999996F, .lines_added = 2};
    return {.id = "m1",
        .thread_id = "t1",
        .vault_id = "personal",
        .role = "assistant",
        .content = "It ships on Friday [1].",
        .citations = {cited},
        .retrieval_stats = ChatRetrievalStats {.passages_searched = 9, .confidence_percent = 80},
        .hlc_timestamp = "h"};
}

TEST(ChatJson, a_message_carries_its_citations_and_statistics)
{
    std::string const json = serialize(message());
    EXPECT_THAT(json, HasSubstr(R"("score":0.97999996,"byteStart":null,"byteEnd":null,"chunkId":null)"));
    EXPECT_THAT(json, HasSubstr(R"("tokensGenerated":0,"confidencePercent":80},"createdAtMs")"));
    EXPECT_EQ(deserialize<ChatMessage>(json).value(), message());

    struct Case {
        std::string_view from;
        std::string_view to;
        bool reads;
    };
    Case const cases[] = {
        {"\"score\":0.97999996", "\"score\":1", true},
        {"\"confidencePercent\":80", "\"confidencePercent\":256", false},
        {"\"confidencePercent\":80", "\"confidencePercent\":null,\"later\":[{}]", true},
        {"\"passagesSearched\":9", "\"passagesSearched\":1.5", false},
        {"\"linesAdded\":2", "\"linesAdded\":-1", false},
        {"\"snippet\":\"\",", "", false},
        {"\"citations\":[", "\"citations\":null,\"x\":[", false},
    };
    for (auto const& [from, to, reads] : cases) {
        std::string const changed = text::replace_all(json, from, to);
        ASSERT_NE(changed, json) << from;
        EXPECT_EQ(deserialize<ChatMessage>(changed).has_value(), reads) << to;
    }
}

TEST(ChatJson, one_score_that_is_no_number_does_not_lose_the_message)
{
    ChatMessage broken = message();
    broken.citations[0].score = std::numeric_limits<float>::quiet_NaN();
    broken.retrieval_stats.reset();
    std::string const json = serialize(broken);
    EXPECT_THAT(json, testing::AllOf(HasSubstr("\"score\":null"), HasSubstr("\"retrievalStats\":null")));
    broken.citations[0].score = 0;
    EXPECT_EQ(deserialize<ChatMessage>(json).value(), broken);
}

TEST(ChatJson, a_thread_reads_older_spellings_and_writes_both_keys_of_archived)
{
    std::string const start =
        R"({"id":"t","vaultId":"v","title":"","modelTier":"cloud","modelName":"",)"
        R"("activeScopeJson":"[]","createdAtMs":1,"updatedAtMs":2,"hlcTimestamp":"h","pinned":true)";
    struct Case {
        std::string_view end;
        bool archived;
    };
    Case const cases[] = {
        {"}", false},
        {R"(,"isArchived":true})", true},
        {R"(,"archived":false,"isArchived":true})", false},
        {R"(,"isArchived":true,"archived":false})", false},
        {R"(,"archived":null,"isArchived":true})", true},
        {R"(,"isArchived":true,"archived":null})", true},
    };
    for (auto const& [end, archived] : cases) {
        auto const thread = deserialize<ChatThread>(start + std::string(end));
        ASSERT_TRUE(thread) << end << ": " << thread.error().message;
        EXPECT_EQ(thread->archived, archived) << end;
        EXPECT_EQ(thread->model_tier, ModelTier::ByokCloud);
    }
    EXPECT_FALSE(deserialize<ChatThread>(start + R"(,"archived":false,"isArchived":5})"));
    EXPECT_FALSE(deserialize<ChatThread>(start + R"(,"archived":false,"archived":true})"));
    EXPECT_THAT(serialize(deserialize<ChatThread>(start + "}").value()),
        testing::AllOf(HasSubstr("\"byokCloud\""), testing::EndsWith(R"("archived":false,"isArchived":false})")));
    EXPECT_THAT(deserialize<ModelTier>("\"LOCAL\"").error().message,
        HasSubstr("unknown variant `LOCAL`, expected one of `Local`, `local`, `ByokCloud`"));
}
