#include "commands/typed_record.h"
#include "storage/conversations/chats.h"
#include "storage/knowledge/decisions.h"
#include "support/command_test.h"
#include "support/http_server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::commands;
using testing::HasSubstr;
using Json = nlohmann::json;

namespace {
struct ChatCommandsTest : test::CommandTest {
    ChatCommandsTest()
    {
        EXPECT_TRUE(storage::save_chat_thread(daemon->storage(), {.id = "thread", .vault_id = "personal"}));
    }
    Json ask(std::string const& question, std::string const& thread = "thread")
    {
        events.sent.clear();
        return call(
            "send_chat_message", {{"threadId", thread}, {"userMessage", question}, {"onEvent", "__CHANNEL__:1"}});
    }
};
} // namespace

TEST_F(ChatCommandsTest, a_typed_decision_is_kept_without_a_model)
{
    Json const answer = ask("Record decision: SQLite - one file is enough");
    EXPECT_THAT(answer["content"], HasSubstr("- **Title:** SQLite\n- **Category:** `decision`"));
    ASSERT_EQ(events.sent.size(), 4);
    EXPECT_EQ(events.sent[0]["type"], "started");
    EXPECT_EQ(events.sent[0]["data"]["message_id"], answer["id"]);
    EXPECT_EQ(events.sent[1]["data"]["citations"][0]["title"], "Decision: SQLite");
    EXPECT_EQ(events.sent[3]["data"]["full_text"], answer["content"]);
    auto const kept = storage::list_decisions(daemon->storage(), VaultId(), std::nullopt, 10).value();
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(kept[0].content, "one file is enough");
    EXPECT_EQ(ask("hello", "other"), "Chat thread 'other' not found");
}

TEST_F(ChatCommandsTest, a_conversation_reaches_the_model_with_what_was_said_before)
{
    test::HttpServer model;
    std::string const event = R"(data: {"choices": [{"delta": {"content": "Blue whales do."}}]})";
    model.set("/v1/chat/completions", {.body = event + "\n\n"});
    call("save_llm_settings", {{"activeProvider", "lmStudio"}, {"localEndpoint", model.url()}});
    EXPECT_EQ(ask("Which animals sing the loudest in the sea?")["content"], "Blue whales do.");
    EXPECT_EQ(ask("And which of them is the largest?")["content"], "Blue whales do.");
    EXPECT_THAT(model.last_request(), HasSubstr(R"({"content":"Blue whales do.","role":"assistant"})"));
    EXPECT_EQ(events.sent.back()["type"], "complete");
}

TEST_F(ChatCommandsTest, a_question_is_answered_although_the_disk_takes_no_more)
{
    storage::Storage& storage = daemon->storage();
    auto const limit_pages = [](storage::Connection& db) { return db.execute("PRAGMA max_page_count = 1"); };
    ASSERT_TRUE(storage.write(VaultId("personal"), limit_pages)); // none beyond those that it has
    std::string const long_text(100'000, 'x');
    EXPECT_EQ(storage::save_chat_thread(storage, {.id = "2", .vault_id = "personal", .title = long_text}).error().code,
        ErrorCode::Full);
    Json const thread = call("create_chat_thread", {{"title", long_text}});
    ASSERT_TRUE(thread.contains("id")) << thread;
    for (std::string const& id : {thread["id"].get<std::string>(), std::string("thread")}) {
        Json const answer = ask("How are the lamps wired? " + long_text, id);
        ASSERT_EQ(answer["role"], "assistant") << answer;
        EXPECT_EQ(events.sent.back()["type"], "complete");
    }
    EXPECT_TRUE(daemon->storage_health().is_degraded());
}

TEST_F(ChatCommandsTest, the_preview_of_a_prompt_leaves_no_doubt)
{
    Json const preview = call("preview_masked_prompt", {{"prompt", "Write to ann@example.com"}});
    EXPECT_EQ(preview["targetModelLabel"], "Private Hybrid Cloud");
    EXPECT_EQ(preview["sensitivity"], "medium");
    EXPECT_EQ(preview["diffSegments"][0], (Json {{"kind", "unchanged"}, {"transmittedText", "Write to "}}));
    EXPECT_EQ(preview["diffSegments"][1]["originalText"], "ann@example.com");
}

TEST(TypedRecord, is_told_from_questions)
{
    struct Case {
        char const* message;
        std::optional<TypedRecord> record;
    };
    Case const cases[] = {
        {"RECORD ARCHITECTURAL DECISION: Ports: each has a fake",
            TypedRecord {"architecture", "Ports", "each has a fake"}},
        {" save note - buy milk ", TypedRecord {"note", "buy milk", "buy milk"}},
        {"note: a b c d e f g h i j k l", TypedRecord {"note", "a b c d e f g h i j", "a b c d e f g h i j k l"}},
        {"Add decision\nWe wait\nfor spring", TypedRecord {"decision", "We wait", "for spring"}},
        {"save note:", std::nullopt},
        {"save notes from the meeting", std::nullopt},
        {"record decisions of last week", std::nullopt},
        {"what did we decide", std::nullopt},
    };
    for (Case const& c : cases)
        EXPECT_EQ(parse_typed_record(c.message), c.record) << c.message;
}
