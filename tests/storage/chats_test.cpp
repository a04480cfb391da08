#include "storage/conversations/chats.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

class Chats : public testing::Test {
protected:
    void save(ChatThread const& thread) { ASSERT_TRUE(save_chat_thread(*storage, thread)); }
    void append(std::string id, std::string content, std::string stamp, int64_t time_ms, std::string vault = "")
    {
        auto const stored = append_chat_message(*storage,
            {.id = std::move(id),
                .thread_id = "t1",
                .vault_id = std::move(vault),
                .role = "user",
                .content = std::move(content),
                .created_at_ms = time_ms,
                .hlc_timestamp = std::move(stamp)});
        ASSERT_TRUE(stored) << stored.error().message;
    }
    ChatThread thread(std::string_view id = "t1")
    {
        return storage->read({}, [&](Connection& db) { return get_chat_thread(db, id); }).value().value();
    }
    std::string contents()
    {
        auto const messages = storage->read(
            {}, [](Connection& db, ColumnCipher const& cipher) { return list_chat_messages(db, cipher, "t1"); });
        std::string result;
        for (ChatMessage const& message : messages.value())
            result += message.content + "|";
        return result;
    }

    test::TemporaryStorage storage;
};

TEST_F(Chats, a_turn_that_arrives_late_changes_neither_its_newer_self_nor_its_threads_place)
{
    save({.id = "t1", .title = "Ferries", .updated_at_ms = 1, .hlc_timestamp = "1"});
    append("m2", "And on Sunday?", "5", 500);
    append("m1", "When does it leave?", "3", 300);
    EXPECT_EQ(contents(), "When does it leave?|And on Sunday?|");
    append("m2", "And on Sun", "4", 500);
    EXPECT_EQ(contents(), "When does it leave?|And on Sunday?|");
    append("m2", "And on Monday?", "5", 500);
    EXPECT_EQ(contents(), "When does it leave?|And on Monday?|");
    EXPECT_EQ(thread().updated_at_ms, 500);
    EXPECT_EQ(thread().hlc_timestamp, "1"); // another device may have renamed it meanwhile
    EXPECT_FALSE(append_chat_message(*storage, {.id = "m3", .thread_id = "unknown", .hlc_timestamp = "6"}));
}

TEST_F(Chats, threads_are_listed_as_the_user_keeps_them_and_stay_in_their_vault)
{
    save({.id = "old", .updated_at_ms = 1, .hlc_timestamp = "1"});
    save({.id = "t1", .updated_at_ms = 2, .hlc_timestamp = "1"});
    save({.id = "pinned", .updated_at_ms = 0, .hlc_timestamp = "1", .pinned = true});
    save({.id = "archived", .updated_at_ms = 9, .hlc_timestamp = "1", .pinned = true, .archived = true});
    save({.id = "t1", .vault_id = "work", .title = "Renamed", .created_at_ms = 7, .updated_at_ms = 3});
    std::string listed;
    auto const threads = storage->read({}, [](Connection& db) { return list_chat_threads(db, {}, 50); }).value();
    for (ChatThread const& one : threads)
        listed += one.id + " ";
    EXPECT_EQ(listed, "pinned t1 old archived ");
    EXPECT_EQ(thread().title, "Renamed");
    EXPECT_EQ(thread().created_at_ms, 0);
}
