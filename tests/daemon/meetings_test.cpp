#include "daemon/meetings/meetings.h"

#include "daemon/meetings/transcript.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/workstation_lock.h"
#include "speech/pipeline.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"
#include "support/desktop_session.h"
#include "support/embedding_model.h"
#include "support/http_server.h"
#include "support/kept_events.h"
#include "support/server_process.h"
#include "support/small_disk.h"
#include "support/sound.h"
#include "support/sound_server.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::daemon;
using testing::HasSubstr;
using Json = nlohmann::json;

namespace {
struct Program {
    explicit Program(std::filesystem::path const& folder, Clock& clock = system_clock())
        : daemon(DaemonRuntimeState::open({.database = folder / "vembra.db"}, clock).value())
    {
        daemon->events().connect(events);
    }
    MeetingRuntimeState& meetings() { return daemon->meetings(); }
    std::vector<std::string> told(std::string_view event)
    {
        std::lock_guard const lock(events->mutex);
        std::vector<std::string> payloads;
        for (auto const& [name, payload] : events->emitted) {
            if (name == event)
                payloads.push_back(payload.is_object() && payload.contains("text") ? std::string(payload["text"]) : "");
        }
        return payloads;
    }
    std::vector<std::string> said(std::string const& meeting_id)
    {
        std::vector<std::string> texts;
        auto const detail = storage::read_meeting_detail(daemon->storage(), {}, meeting_id).value().value();
        for (records::MeetingUtteranceRecord const& one : detail.utterances)
            texts.push_back(one.text);
        return texts;
    }

    std::shared_ptr<test::KeptEvents> const events = std::make_shared<test::KeptEvents>();
    std::shared_ptr<DaemonRuntimeState> const daemon;
};

speech::LabeledUtterance utterance(std::string text, int64_t at_ms)
{
    return {.id = text, .speaker_id = "you", .speaker_label = "You", .channel = "mic", .text = text, .start_ms = at_ms};
}
} // namespace

TEST(EndedMeeting, is_found_by_the_meaning_of_a_speakers_new_name)
{
    test::TemporaryHome const home;
    test::make_tiny_model(home.path() / ".local/share/Vembra/models", "mona");
    Program program(home.path());
    std::string const id = program.meetings().start("Harbour")->id;
    ASSERT_TRUE(storage::store_utterance(program.daemon->storage(),
        {.id = "u",
            .meeting_id = id,
            .speaker_id = "s",
            .speaker_label = "Speaker 2",
            .channel = "mic",
            .text = "We will ship it"}));
    ASSERT_TRUE(program.meetings().stop(id, {}));
    auto const vectors = [&] {
        std::string all;
        EXPECT_TRUE(program.daemon->storage().read({}, [&](storage::Connection& db) {
            return db.each("SELECT target_kind || hex(vec_int8) FROM session_embeddings_int8 ORDER BY 1",
                [&](storage::Row const& row) { all.append(row.text(0)).append("\n"); });
        }));
        return all;
    };
    std::string const before = vectors();
    ASSERT_THAT(before, HasSubstr("meeting"));
    ASSERT_EQ(program.meetings().rename_speaker(id, "s", "Mona").value(), 1);
    EXPECT_TRUE(test::wait_until([&] { return vectors().size() == before.size() && vectors() != before; }));
}

TEST(RunningMeeting, is_ended_by_the_next_start_when_the_program_was_killed)
{
    test::TemporaryHome const home;
    test::StoppedClock clock(1'000'000'000'000);
    std::string id;
    {
        Program killed(home.path(), clock);
        id = killed.meetings().start("Harbour")->id;
        ASSERT_TRUE(killed.meetings().save_notes(id, "- 00:30 Bob will buy rope", {}));
        clock.ms += 10 * MINUTE_MS;
        killed.meetings().look_after_running();
    }
    clock.ms += HOUR_MS;
    Program next(home.path(), clock);
    next.meetings().finish_earlier();
    auto const detail = storage::read_meeting_detail(next.daemon->storage(), {}, id).value().value();
    EXPECT_EQ(detail.meeting.ended_at_ms, 1'000'000'000'000 + 10 * MINUTE_MS);
    ASSERT_EQ(detail.action_items.size(), 1u);
    EXPECT_EQ(detail.action_items[0].description, "Bob will buy rope");
}

TEST(RunningMeeting, ends_when_it_is_forgotten)
{
    test::TemporaryHome const home;
    Program program(home.path());
    std::string const id = program.meetings().start("Harbour")->id;
    program.meetings().look_after_running();
    EXPECT_TRUE(program.meetings().running());
    ASSERT_TRUE(program.daemon->storage().write(
        {}, [&](storage::Connection& db) { return db.run("DELETE FROM meetings WHERE id = ?1", id); }));
    program.meetings().look_after_running();
    EXPECT_FALSE(program.meetings().running());
}

TEST(RunningMeeting, gets_its_note_when_another_takes_its_place)
{
    test::TemporaryHome const home;
    Program program(home.path());
    std::string const first = program.meetings().start("Harbour")->id;
    ASSERT_TRUE(program.meetings().save_notes(first, "- 00:30 Bob will buy rope", {}));
    std::string const second = program.meetings().start("Museum")->id;
    program.meetings().wait_for_notes();
    auto const detail = storage::read_meeting_detail(program.daemon->storage(), {}, first).value().value();
    EXPECT_TRUE(detail.meeting.ended_at_ms);
    EXPECT_EQ(detail.action_items.size(), 1u);
    EXPECT_EQ(program.meetings().running()->id, second);
}

TEST(RunningMeeting, stays_in_its_vault_whatever_vault_the_user_opens)
{
    test::TemporaryHome const home;
    Program program(home.path());
    storage::Storage& storage = program.daemon->storage();
    VaultId const guild("org:guild");
    ASSERT_TRUE(storage::upsert_vault_profile(
        storage, {.vault_id = guild.text(), .display_name = "Guild", .kind = records::VaultKind::Organization}));
    std::string const id = program.meetings().start("Harbour")->id;
    Transcript transcript(storage, *program.events, {}, id);
    transcript.add(utterance("We decided to buy a boat", 0));
    program.daemon->switch_vault(guild);
    transcript.add(utterance("Ann will paint it", 1));
    ASSERT_TRUE(program.meetings().save_notes(id, "- 00:30 Blue", "Boat"));
    auto const note = program.meetings().stop();
    ASSERT_TRUE(note) << note.error().message;
    EXPECT_EQ(note->utterances.size(), 2u);
    EXPECT_EQ(note->action_items.size(), 1u);
    EXPECT_EQ(storage::list_decisions(storage, {}, {}, 9)->size(), 1u);
    EXPECT_TRUE(storage::list_decisions(storage, guild, {}, 9)->empty());
    EXPECT_FALSE(storage::read_meeting_detail(storage, guild, id).value());
}

TEST(Transcript, keeps_no_number_that_is_read_out_with_a_breath_in_it)
{
    test::TemporaryHome const home;
    Program program(home.path());
    std::string const id = program.meetings().start("Harbour")->id;
    Transcript transcript(program.daemon->storage(), *program.events, {}, id);
    for (auto const& [text, at_ms] : {std::pair("The card is 4111 1111", 0), {"1111", 3000}, {"1111, thanks.", 5000},
             {"It costs 4111 1111", 60'000}, {"We need 12 ropes", 90'000}})
        transcript.add(utterance(text, at_ms));
    EXPECT_THAT(program.said(id),
        testing::ElementsAre("The card is [REDACTED_CARD]", "[REDACTED_CARD]", "[REDACTED_CARD], thanks.",
            "It costs 4111 1111", "We need 12 ropes"));
}

TEST(Transcript, waits_in_memory_while_the_disk_is_full)
{
    test::TemporaryHome const home;
    auto const folder = home.path() / "disk";
    std::filesystem::create_directory(folder);
    test::SmallDisk const disk(folder, 16 << 20);
    if (!disk)
        GTEST_SKIP() << "Making a small disk isn't allowed here.";
    Program program(folder);
    std::string const id = program.meetings().start("Harbour")->id;
    Transcript transcript(program.daemon->storage(), *program.events, {}, id);
    transcript.add(utterance("one", 0));
    {
        std::ofstream filling(folder / "filling", std::ios::binary);
        while (filling << std::string(4096, '.') << std::flush) { }
    }
    std::vector<std::string> all = {"one"};
    for (int i = 0; i < 200; ++i) { // the log has some room left
        all.push_back(std::to_string(i) + std::string(4000, 'x'));
        transcript.add(utterance(all.back(), i + 1));
    }
    EXPECT_THAT(transcript.trouble(), HasSubstr("The disk is full"));
    EXPECT_FALSE(transcript.store_waiting());

    std::filesystem::remove(folder / "filling");
    EXPECT_TRUE(transcript.store_waiting());
    EXPECT_EQ(transcript.trouble(), "");
    EXPECT_TRUE(program.said(id) == all);
    EXPECT_TRUE(program.told("meeting-utterance") == all);
}

TEST(Transcript, keeps_nothing_of_what_is_said_while_the_vault_is_locked)
{
    test::TemporaryHome const home;
    Program program(home.path());
    storage::Storage& storage = program.daemon->storage();
    std::string const id = program.meetings().start("Harbour")->id;
    Transcript transcript(storage, *program.events, {}, id);
    transcript.add(utterance("before", 0));
    ASSERT_TRUE(storage.keys().put_under_passphrase({}, "four ferries at the pier"));
    zeroize_vault_key_on_lock(*program.daemon);
    transcript.add(utterance("meanwhile", 1));
    ASSERT_TRUE(storage.keys().open_with_passphrase({}, "four ferries at the pier"));
    transcript.add(utterance("after", 2));
    EXPECT_EQ(program.said(id), std::vector<std::string>({"before", "after"}));
    EXPECT_THAT(transcript.trouble(), HasSubstr("Your memory was locked"));
}

TEST(MeetingNote, is_written_anew_by_a_language_model_and_holds_only_what_was_said)
{
    test::TemporaryHome const home;
    Program program(home.path());
    test::HttpServer model;
    Json const minutes = {{"summary", "They prepared the harbour feast."},
        {"decisions", {"The feast begins at noon", "Everybody gets a unicorn"}},
        {"tasks", {{{"task", "Buy lanterns"}, {"owner", "Ann"}}}}};
    model.set("/api/tags", {.body = R"({"models":[{"name":"tiny","size":1}]})"});
    model.set("/api/chat", {.body = Json({{"message", {{"content", minutes.dump()}}}, {"done", true}}).dump() + "\n"});
    auto settings = llm::load_llm_settings_or_default(program.daemon->storage()).value();
    settings.active_provider = llm::LlmProvider::Ollama;
    settings.active_model = "tiny";
    settings.local_endpoint = model.url();
    ASSERT_TRUE(llm::save_llm_settings(program.daemon->storage(), settings));

    std::string const id = program.meetings().start("Feast")->id;
    auto const first = program.meetings().stop("", "- 00:10 Noon is when the feast starts\n- 00:20 Ann: lanterns");
    ASSERT_TRUE(first) << first.error().message;
    EXPECT_TRUE(first->action_items.empty());
    program.meetings().wait_for_notes();
    auto const detail = storage::read_meeting_detail(program.daemon->storage(), {}, id).value().value();
    std::string const& note = detail.meeting.blended_summary_md;
    EXPECT_THAT(note, HasSubstr("They prepared the harbour feast."));
    EXPECT_THAT(note, HasSubstr("- The feast begins at noon\n"));
    EXPECT_THAT(note, testing::Not(HasSubstr("unicorn")));
    ASSERT_EQ(detail.action_items.size(), 1u);
    EXPECT_EQ(detail.action_items[0].owner_label, "Ann");
}

TEST(Call, between_two_voices_is_noticed_and_written_down_and_its_end_is_noticed)
{
    if (!test::SoundServer::is_installed())
        GTEST_SKIP() << "pulseaudio or espeak-ng is missing";
    auto const models = test::speech_models();
    test::SoundServer sound;
    test::TemporaryHome const home;
    Program program(home.path());
    MeetingRuntimeState& meetings = program.meetings();
    meetings.use_speech(
        [&] { return speech::PipelineOptions {.models = speech::SpeechModels(models, "https://hub.invalid")}; });
    auto const until = [](auto const& condition) {
        for (int tries = 0; tries < 400 && !condition(); ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return condition();
    };
    EXPECT_FALSE(meetings.detect_call());
    std::filesystem::copy("/usr/bin/pacat", home.path() / "zoom");
    auto call =
        std::make_unique<test::ServerProcess>(home.path() / "zoom", std::vector<std::string> {"--record", "/dev/null"});
    ASSERT_TRUE(until([&] { return meetings.detect_call().has_value(); }));
    meetings.detect_call();
    EXPECT_EQ(program.told("meeting-call-detected").size(), 1u);

    auto const meeting = meetings.start(meetings.last_call()->suggested_title);
    ASSERT_TRUE(meeting) << meeting.error().message;
    EXPECT_EQ(meeting->title, "Zoom Meeting");
    EXPECT_EQ(meeting->capture_mode, "pipewire");
    EXPECT_TRUE(meetings.running()->is_heard);
    EXPECT_TRUE(meetings.rest(MeetingRuntimeState::Rest::Paused));
    EXPECT_FALSE(meetings.running()->is_heard);
    EXPECT_THAT(meetings.running()->trouble, HasSubstr("paused"));
    meetings.rest(MeetingRuntimeState::Rest::None);
    sound.say(test::SoundServer::SPEAKERS, "hello, the budget report is due on monday", "en-us+f3");
    sound.say(test::SoundServer::MICROPHONE, "hello, the customer wants a project", "en-us+m3");
    call.reset();
    EXPECT_TRUE(until([&] {
        meetings.look_after_running();
        return meetings.running()->has_call_ended;
    }));

    auto const note = meetings.stop();
    ASSERT_TRUE(note) << note.error().message;
    EXPECT_FALSE(note->utterances.empty()); // a busy machine leaves some sound out
    for (records::MeetingUtteranceRecord const& said : note->utterances)
        EXPECT_EQ(said.speaker_label, said.channel == "mic" ? "You" : "Speaker 1");
}
