#include "storage/meetings/meetings.h"
#include "support/command_test.h"

#include <gmock/gmock.h>

using namespace vembra;
using testing::HasSubstr;
using testing::Not;
using Json = nlohmann::json;

class MeetingCommandsTest : public test::CommandTest {
protected:
    Json call(std::string_view command, Json const& arguments = Json::object())
    {
        return CommandTest::call(command, arguments);
    }
    void say(Json const& meeting, std::string id, int64_t at_ms, std::string speaker, std::string text)
    {
        ASSERT_TRUE(storage::store_utterance(daemon->storage(),
            {.id = std::move(id),
                .meeting_id = meeting["id"],
                .vault_id = meeting["vaultId"],
                .speaker_id = "speaker of " + speaker,
                .speaker_label = speaker,
                .channel = "mic",
                .start_offset_ms = at_ms,
                .end_offset_ms = at_ms + 2000,
                .text = std::move(text)}));
    }
};

TEST_F(MeetingCommandsTest, a_meeting_becomes_a_note_that_answers_questions_with_its_minute)
{
    Json const meeting = call("start_meeting_capture", {{"title", "  "}});
    EXPECT_EQ(meeting["title"], "Untitled Meeting");
    EXPECT_EQ(meeting["captureMode"], "mic_only");
    std::string const id = meeting["id"];
    EXPECT_EQ(call("get_running_meeting")["id"], id);
    EXPECT_EQ(call("list_meetings")[0]["endedAtMs"], Json());

    call("save_meeting_bullets",
        {{"meetingId", id}, {"title", "Harbour"},
            {"userBulletsMd", "- 03:12 The ferry leaves at nine, token=ghp_0123456789abcdefghijklmnopqrstuvwxyz\n"}});
    Json const ended = call("stop_and_synthesize_meeting", {{"meetingId", " "}});
    EXPECT_EQ(call("get_running_meeting"), Json());
    EXPECT_EQ(ended["meeting"]["title"], "Harbour");
    EXPECT_FALSE(ended["meeting"]["endedAtMs"].is_null());
    EXPECT_THAT(std::string(ended["meeting"]["blendedSummaryMd"]), HasSubstr("The ferry leaves at nine"));
    EXPECT_THAT(ended.dump(), Not(HasSubstr("ghp_0123")));

    Json const found = call("answer_quickly", {{"question", "When does the ferry leave?"}, {"limit", 3}});
    ASSERT_EQ(found.size(), 1u) << found;
    EXPECT_EQ(found[0]["sourceKind"], "Meeting");
    EXPECT_EQ(found[0]["locatorLabel"], "You @ 03:12");
    EXPECT_EQ(found[0]["filePathOrUrl"], "vembra://vault/personal/meetings/" + id);
}

TEST_F(MeetingCommandsTest, what_was_decided_and_promised_stands_in_the_note)
{
    Json const meeting = call("start_meeting_capture", {{"title", "Launch"}});
    say(meeting, "u1", 0, "Ann", "We decided to ship on Friday");
    say(meeting, "u2", 61'000, "Speaker 2", "Alex will send the deck tomorrow");
    say(meeting, "u3", 90'000, "Speaker 2", "We will adopt a cat");
    Json ended =
        call("stop_and_synthesize_meeting", {{"meetingId", meeting["id"]}, {"userBulletsMd", "- [ ] buy balloons"}});
    ASSERT_EQ(ended["actionItems"].size(), 3u);
    EXPECT_EQ(ended["actionItems"][0]["description"], "buy balloons");
    EXPECT_EQ(ended["actionItems"][1]["ownerLabel"], "Alex");
    EXPECT_EQ(ended["meeting"]["attendeesJson"], R"(["Ann","Speaker 2"])");
    EXPECT_EQ(ended["actionItems"][2]["ownerLabel"], "Speaker 2");
    EXPECT_EQ(call("list_open_loops").size(), 3u);

    // Writing the note once more doubles nothing.
    call("stop_and_synthesize_meeting", {{"meetingId", meeting["id"]}});
    Json const decisions = call("list_decisions");
    ASSERT_EQ(decisions.size(), 2u);
    EXPECT_THAT(decisions.dump(), HasSubstr("Launch: We decided to ship on Friday"));
    EXPECT_THAT(decisions.dump(), HasSubstr("Source: Ann @ 00:00"));

    EXPECT_EQ(call("rename_meeting_speaker",
                  {{"meetingId", meeting["id"]}, {"speakerId", "speaker of Speaker 2"}, {"newLabel", " Bob "}}),
        2);
    std::string const item = call("get_meeting_detail", {{"meetingId", meeting["id"]}})["actionItems"][0]["id"];
    call("update_action_item_status", {{"actionItemId", item}, {"status", " Done "}});
    Json const now = call("get_meeting_detail", {{"meetingId", meeting["id"]}});
    EXPECT_EQ(now["actionItems"][0]["status"], "done");
    EXPECT_EQ(now["meeting"]["attendeesJson"], R"(["Ann","Bob"])");
    EXPECT_EQ(now["actionItems"][2]["ownerLabel"], "Bob");
    EXPECT_THAT(call("list_decisions").dump(), HasSubstr("Source: Bob @ 01:30"));
    for (std::string const& text : {now["meeting"].dump(), call("list_decisions").dump()})
        EXPECT_THAT(text, Not(HasSubstr("Speaker 2")));

    EXPECT_EQ(call("preview_delete_meeting", {{"meetingId", meeting["id"]}})["decisions"], 2);
    call("delete_meeting", {{"meetingId", meeting["id"]}});
    for (std::string const left : {"list_meetings", "list_decisions", "list_open_loops", "get_kg_entities"})
        EXPECT_EQ(call(left), Json::array()) << left;
}

TEST_F(MeetingCommandsTest, what_cant_be_kept_is_told)
{
    struct Case {
        std::string command;
        Json arguments;
        std::string error;
    };
    std::vector<Case> const cases = {
        {"stop_and_synthesize_meeting", {{"meetingId", ""}}, "No active meeting to stop"},
        {"stop_and_synthesize_meeting", {{"meetingId", "m"}}, "Meeting 'm' not found"},
        {"save_meeting_bullets", {{"meetingId", "m"}, {"userBulletsMd", "x"}},
            "Failed saving meeting bullets: Meeting 'm' not found"},
        {"get_meeting_detail", {{"meetingId", "m"}}, "Meeting 'm' not found"},
        {"rename_meeting_speaker", {{"meetingId", "m"}, {"speakerId", "s"}, {"newLabel", " "}},
            "Speaker label cannot be empty"},
        {"update_action_item_status", {{"actionItemId", "a"}, {"status", " Closed"}},
            "Invalid meeting action item status 'closed'"},
        {"update_action_item_status", {{"actionItemId", "a"}, {"status", "done"}},
            "This open end isn’t there any more"},
    };
    for (auto const& [command, arguments, error] : cases)
        EXPECT_EQ(call(command, arguments), error);
}
