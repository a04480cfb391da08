#include "storage/meetings/meetings.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

class Meetings : public testing::Test {
protected:
    // fn(db, cipher) on the personal vault
    template <typename Function> auto read(Function&& fn) { return storage->read({}, fn).value(); }
    void create(MeetingRecord const& meeting)
    {
        auto const created = create_meeting(*storage, meeting);
        ASSERT_TRUE(created) << created.error().message;
    }
    void say(std::string id, int64_t at_ms, std::string text)
    {
        auto const stored = store_utterance(*storage,
            {.id = std::move(id),
                .meeting_id = "m1",
                .speaker_label = "Ann",
                .channel = "mic",
                .start_offset_ms = at_ms,
                .text = std::move(text)});
        ASSERT_TRUE(stored) << stored.error().message;
    }
    MeetingDetailPayload detail() { return read_meeting_detail(*storage, {}, "m1").value().value(); }

    test::TemporaryStorage storage;
};

TEST_F(Meetings, a_meeting_keeps_how_it_began_and_tells_other_devices_of_each_change)
{
    create({.id = "m1", .title = "Harbour", .started_at_ms = 100, .capture_mode = " PulseAudio_Loopback "});
    create({.id = "m1",
        .title = "ann@harbour.org --password=hunter2",
        .started_at_ms = 999,
        .ended_at_ms = 2099,
        .capture_mode = "phone",
        .blended_summary_md = "# Notes\n\n  The ferry leaves at nine.\nMore",
        .attendees_json = R"(["Ann","Bob"])"});
    MeetingRecord const stored = detail().meeting;
    EXPECT_EQ(stored.title, "ann@harbour.org --password=[REDACTED]");
    EXPECT_EQ(stored.started_at_ms, 100);
    EXPECT_EQ(stored.capture_mode, "pipewire");
    EXPECT_EQ(read([](Connection& db) {
        return db.one<int>("SELECT COUNT(DISTINCT hlc_timestamp) FROM sync_oplog WHERE entity_id = 'm1'");
    }),
        2);
    EXPECT_FALSE(create_meeting(*storage, {.id = "m2", .raw_audio_persisted = 1}));

    create({.id = "deleted", .title = "Gone", .deleted_at_ms = 1});
    auto const listed = read([](Connection& db, ColumnCipher const& cipher) { return list_meetings(db, cipher, 9); });
    ASSERT_EQ(listed.size(), 1);
    EXPECT_EQ(listed[0].duration_seconds, 1);
    EXPECT_EQ(listed[0].participant_count, 2);
    EXPECT_EQ(listed[0].summary_snippet, "The ferry leaves at nine.");
}

TEST_F(Meetings, what_was_said_is_read_in_order_and_found_by_its_words)
{
    create({.id = "m1", .title = "Harbour", .started_at_ms = 100});
    say("u1", 500, "We need a new rope");
    say("u2", 0, "Welcome aboard");
    say("u3", 500, "Bob buys it");
    say("u1", 500, "We need a new anchor");
    std::string order;
    for (MeetingUtteranceRecord const& one : detail().utterances)
        order += one.id + " ";
    EXPECT_EQ(order, "u2 u1 u3 ");
    auto const found = [&](std::string_view word) {
        return read([&](Connection& db) {
            return db.one<int>(
                "SELECT COUNT(*) FROM meeting_utterances_fts WHERE meeting_utterances_fts MATCH ?1", word);
        });
    };
    EXPECT_EQ(found("anchor"), 1);
    EXPECT_EQ(found("rope"), 0);
}

TEST_F(Meetings, action_items_are_replaced_all_together_or_not_at_all)
{
    create({.id = "m1", .title = "Harbour"});
    create({.id = "m2", .title = "Office"});
    MeetingActionItemRecord const item {
        .id = "a1", .meeting_id = "other", .description = "Buy rope", .owner_label = " Bob ", .status = "open"};
    MeetingActionItemRecord nobodys = item;
    nobodys.id = "a2";
    nobodys.owner_label = " ";
    nobodys.status = "done";
    ASSERT_TRUE(replace_meeting_action_items(*storage, {}, "m1", {item, nobodys}));
    EXPECT_FALSE(replace_meeting_action_items(*storage, {}, "m2", {item}));
    MeetingActionItemRecord wrong = item;
    wrong.status = "later";
    EXPECT_FALSE(replace_meeting_action_items(*storage, {}, "m1", {wrong}));

    auto const items = detail().action_items;
    ASSERT_EQ(items.size(), 2);
    EXPECT_EQ(items[0].owner_label, "Bob");
    EXPECT_EQ(items[1].owner_label, std::nullopt);
    EXPECT_EQ(
        read([](Connection& db, ColumnCipher const& cipher) { return list_open_action_items(db, cipher, 9); }).size(),
        1);
    ASSERT_TRUE(replace_meeting_action_items(*storage, {}, "m1", {}));
    EXPECT_TRUE(detail().action_items.empty());
}
