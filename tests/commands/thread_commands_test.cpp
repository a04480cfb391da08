#include "support/command_test.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace vembra::commands {
using records::ChatMessage;
using records::ChatThread;

struct ThreadCommands : test::CommandTest {
    template <typename T = ChatThread> T call(std::string_view command, std::string const& arguments)
    {
        return records::deserialize<T>(answer(command, arguments).value()).value();
    }
    std::vector<std::string> titles(std::string const& arguments = "{}")
    {
        std::vector<std::string> result;
        for (ChatThread const& thread : call<std::vector<ChatThread>>("list_chat_threads", arguments))
            result.push_back(thread.title);
        return result;
    }
    int64_t count(std::string const& sql)
    {
        return daemon->storage()
            .read(VaultId::personal(), [&](storage::Connection& db) { return db.one<int64_t>(sql); })
            .value();
    }
};

static std::string turn(std::string_view id, std::string_view vault, std::string_view text, int64_t time_ms)
{
    return fmt::format(R"({{"id":"{}","threadId":"other","vaultId":"{}","role":"user","content":"{}","citations":[],)"
                       R"("createdAtMs":{},"hlcTimestamp":""}})",
        id, vault, text, time_ms);
}

TEST_F(ThreadCommands, keep_the_list_of_conversations)
{
    ChatThread const roses = call("create_chat_thread", R"({"title": "Roses", "vaultId": "  "})");
    EXPECT_EQ(roses.vault_id, "personal");
    EXPECT_EQ(roses.model_name, "extractive-synthesizer");
    EXPECT_EQ(roses.active_scope_json, "{}");
    EXPECT_EQ(roses.created_at_ms, roses.updated_at_ms);
    call("create_chat_thread", R"({"title": "Lilies", "modelTier": "byok_cloud"})");

    ChatThread const renamed =
        call("rename_chat_thread", fmt::format(R"({{"threadId": "{}", "title": " Old roses\t"}})", roses.id));
    EXPECT_EQ(renamed.title, "Old roses");
    EXPECT_GT(renamed.hlc_timestamp, roses.hlc_timestamp);
    EXPECT_TRUE(
        call("archive_chat_thread", fmt::format(R"({{"threadId": "{}", "archived": true}})", roses.id)).archived);
    EXPECT_THAT(titles(), testing::ElementsAre("Lilies", "Old roses"));
    EXPECT_THAT(titles(R"({"limit": 1})"), testing::ElementsAre("Lilies"));
    EXPECT_THAT(titles(R"({"vaultId": "space:none"})"), testing::IsEmpty());

    EXPECT_EQ(
        answer("rename_chat_thread", fmt::format(R"({{"threadId": "{}", "title": " "}})", roses.id)).error().message,
        "Thread title cannot be empty");
    EXPECT_EQ(answer("archive_chat_thread", R"({"threadId": "x", "archived": true})").error().message,
        "Chat thread 'x' not found");
}

TEST_F(ThreadCommands, append_turns_and_delete_them_for_all_devices)
{
    std::string const id = call("create_chat_thread", R"({"title": "Roses"})").id;
    // A vault that the thread isn't in, and an answer from before its question.
    ASSERT_TRUE(answer("append_chat_exchange",
        fmt::format(R"({{"threadId": "{}", "userMessage": {}, "assistantMessage": {}}})", id,
            turn("m1", "space:other", "When?", 4'000'000'000'000), turn("m2", "", "Daily.", 100))));
    auto const turns =
        call<std::vector<ChatMessage>>("get_chat_thread_messages", fmt::format(R"({{"threadId": "{}"}})", id));
    ASSERT_EQ(turns.size(), 2u);
    EXPECT_EQ(turns[0].content + turns[1].content, "When?Daily.");
    EXPECT_EQ(turns[0].vault_id, "personal");
    EXPECT_EQ(turns[1].created_at_ms, 4'000'000'000'000);
    EXPECT_EQ(answer("get_chat_thread_messages", R"({"threadId": "x"})").value(), "[]");

    EXPECT_EQ(answer("delete_chat_thread", fmt::format(R"({{"threadId": "{}"}})", id)).value(), "null");
    EXPECT_EQ(answer("delete_chat_thread", R"({"threadId": "x"})").value(), "null");
    EXPECT_EQ(count("SELECT (SELECT COUNT(*) FROM chat_threads) + (SELECT COUNT(*) FROM chat_messages)"), 0);
    EXPECT_EQ(count("SELECT COUNT(*) FROM sync_tombstones"), 1);
}

} // namespace vembra::commands
