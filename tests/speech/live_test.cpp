#include "speech/pipeline.h"

#include "platform/sound.h"
#include "support/sound.h"
#include "support/sound_server.h"

#include <algorithm>
#include <condition_variable>
#include <gmock/gmock.h>
#include <mutex>
#include <thread>

using namespace vembra;
using namespace vembra::speech;
using test::SoundServer;

namespace {
// What a pipeline tells while it listens.
struct Told {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> lines;

    void add(std::string line)
    {
        std::lock_guard const lock(mutex);
        lines.push_back(std::move(line));
        changed.notify_all();
    }
    // One word is enough: where all processors are busy, the server itself leaves some sound out.
    testing::AssertionResult hears(std::string_view who, std::string_view word)
    {
        std::unique_lock lock(mutex);
        bool const is_told = changed.wait_for(lock, std::chrono::seconds(20), [&] {
            return std::ranges::any_of(
                lines, [&](std::string const& line) { return line.starts_with(who) && line.find(word) != line.npos; });
        });
        return is_told
            ? testing::AssertionSuccess()
            : testing::AssertionFailure() << who << " " << word << " isn't in " << testing::PrintToString(lines);
    }
};
} // namespace

TEST(LiveSpeech, follows_the_user_from_device_to_device)
{
    if (!SoundServer::is_installed())
        GTEST_SKIP() << "pulseaudio or espeak-ng is missing";
    SpeechModels const models(test::speech_models(), "https://hub.invalid");
    SoundServer server;
    Told told;
    auto const pipeline = AsrPipeline::start({.models = models,
        .on_utterance = [&](LabeledUtterance said) { told.add(said.speaker_label + ": " + said.text); },
        .on_trouble = [&](std::string const& trouble) { told.add("trouble: " + trouble); }});
    ASSERT_TRUE(pipeline) << pipeline.error().message;
    EXPECT_EQ((*pipeline)->capture_mode(), "pipewire");

    std::jthread others([&] { server.say(SoundServer::SPEAKERS, "hello, the project is due on friday", "en-us+f3"); });
    server.say(SoundServer::MICROPHONE, "the customer wants a report", "en-us+m3");
    EXPECT_TRUE(told.hears("You", "report"));
    EXPECT_TRUE(told.hears("Speaker 1", "project"));

    // Headphones are plugged in.
    server.control("load-module module-null-sink sink_name=headphones");
    server.control("set-default-sink headphones");
    std::this_thread::sleep_for(std::chrono::seconds(1));
    server.say("headphones", "the budget is due on friday", "en-us+f3");
    EXPECT_TRUE(told.hears("Speaker 1", "budget"));

    // The only microphone is taken away, and comes back.
    server.control("unload-module module-remap-source");
    EXPECT_TRUE(told.hears("trouble", "Your microphone can't be heard"));
    server.say("headphones", "the meeting is on monday", "en-us+f3");
    EXPECT_TRUE(told.hears("Speaker 1", "meeting"));
    server.control("load-module module-remap-source source_name=microphone master=wire.monitor");
    server.control("set-default-source microphone");
    std::this_thread::sleep_for(std::chrono::seconds(1));
    server.say(SoundServer::MICROPHONE, "the report is due on friday", "en-us+m3");
    EXPECT_TRUE(told.hears("You", "friday"));
    (*pipeline)->stop();
    EXPECT_EQ((*pipeline)->status().trouble, "");
}

TEST(LiveSpeech, says_what_it_can_hear)
{
    if (!SoundServer::is_installed())
        GTEST_SKIP() << "pulseaudio or espeak-ng is missing";
    SpeechModels const models(test::speech_models(), "https://hub.invalid");
    {
        SoundServer server;
        auto const devices = platform::sound_devices();
        ASSERT_TRUE(devices);
        EXPECT_TRUE(devices->microphone && devices->output);
        // Whoever looks at how loud a loudspeaker is doesn't record.
        std::jthread player([&] { server.say(SoundServer::SPEAKERS, "hello hello hello hello", "en-us+f3"); });
        std::optional<platform::SoundUse> use;
        for (int tries = 0; tries < 100 && (!use || use->playing.empty()); ++tries) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            use = platform::sound_use();
        }
        ASSERT_TRUE(use);
        EXPECT_EQ(use->playing.size(), 1);
        EXPECT_EQ(use->recording.size(), 0);
        server.control("unload-module module-remap-source");
        EXPECT_FALSE(platform::sound_devices()->microphone);
    }
    ::setenv("PULSE_SERVER", "unix:/nowhere", 1);
    auto const deaf = AsrPipeline::start({.models = models});
    ::unsetenv("PULSE_SERVER");
    ASSERT_FALSE(deaf);
    EXPECT_EQ(deaf.error().code, ErrorCode::Failed);
    EXPECT_THAT(deaf.error().message, testing::HasSubstr("no sound server"));
}
