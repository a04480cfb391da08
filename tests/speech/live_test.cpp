#include "speech/pipeline.h"

#include "platform/sound.h"
#include "support/desktop_session.h"
#include "support/server_process.h"
#include "support/sound.h"
#include "support/sound_server.h"

#include <algorithm>
#include <condition_variable>
#include <fmt/format.h>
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
    testing::AssertionResult hears(std::string_view who, std::string_view word, int seconds = 60)
    {
        std::unique_lock lock(mutex);
        bool const is_told = changed.wait_for(lock, std::chrono::seconds(seconds), [&] {
            return std::ranges::any_of(
                lines, [&](std::string const& line) { return line.starts_with(who) && line.find(word) != line.npos; });
        });
        return is_told
            ? testing::AssertionSuccess()
            : testing::AssertionFailure() << who << " " << word << " isn't in " << testing::PrintToString(lines);
    }

    // Where all processors are busy, the server itself leaves some sound out: whoever isn't understood says it again.
    testing::AssertionResult hears_said(SoundServer& server, std::string_view device, std::string_view word)
    {
        bool const is_user = device == SoundServer::MICROPHONE;
        auto result = testing::AssertionFailure();
        for (int tries = 0; !result && tries < 4; ++tries) {
            server.say(device, word, is_user ? "en-us+m3" : "en-us+f3");
            result = hears(is_user ? "You" : "Speaker", word, 15);
        }
        return result;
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

    EXPECT_TRUE(told.hears_said(server, SoundServer::SPEAKERS, "project"));
    EXPECT_TRUE(told.hears_said(server, SoundServer::MICROPHONE, "report"));

    // A call on a headset of its own is followed there, and left for the usual output when it ends.
    server.control("load-module module-null-sink sink_name=headset");
    {
        std::string const same_program = "--property=application.process.id=1";
        test::ServerProcess const hearing("/usr/bin/pacat", {"--record", same_program, "/dev/null"});
        test::ServerProcess const speaking("/usr/bin/pacat", {"--device=headset", same_program, "/dev/zero"});
        EXPECT_TRUE(told.hears_said(server, "headset", "friday"));
    }
    EXPECT_TRUE(told.hears_said(server, SoundServer::SPEAKERS, "monday"));

    // While it rests, it hears nothing and holds no device.
    (*pipeline)->rest(true);
    EXPECT_EQ(server.control("list source-outputs").find("Writes down"), std::string::npos);
    server.say(SoundServer::MICROPHONE, "deadline", "en-us+m3");
    (*pipeline)->rest(false);
    EXPECT_TRUE(told.hears_said(server, SoundServer::MICROPHONE, "customer"));
    EXPECT_THAT(told.lines, testing::Not(testing::Contains(testing::HasSubstr("deadline"))));

    // The only microphone is taken away, headphones are plugged in, and the microphone comes back.
    server.control("unload-module module-remap-source");
    EXPECT_TRUE(told.hears("trouble", "Your microphone can't be heard"));
    server.control("load-module module-null-sink sink_name=headphones");
    server.control("set-default-sink headphones");
    EXPECT_TRUE(told.hears_said(server, "headphones", "budget"));
    server.control("load-module module-remap-source source_name=microphone master=wire.monitor");
    server.control("set-default-source microphone");
    EXPECT_TRUE(test::wait_until([&] { return (*pipeline)->status().trouble.empty(); }, std::chrono::minutes(1)));
    (*pipeline)->stop();
}

TEST(LiveSpeech, says_what_it_can_hear)
{
    if (!SoundServer::is_installed())
        GTEST_SKIP() << "pulseaudio or espeak-ng is missing";
    SpeechModels const models(test::speech_models(), "https://hub.invalid");
    {
        SoundServer server;
        auto const until = [](auto const& condition) { return test::wait_until(condition, std::chrono::minutes(1)); };
        EXPECT_TRUE(until([] {
            auto const devices = platform::sound_devices();
            return devices && devices->microphone && devices->output;
        }));
        // Whoever looks at how loud a loudspeaker is doesn't record.
        std::jthread const player([&](std::stop_token stop) {
            while (!stop.stop_requested())
                server.say(SoundServer::SPEAKERS, "hello hello hello", "en-us+f3");
        });
        EXPECT_TRUE(until([] {
            auto const use = platform::sound_use();
            return use && use->playing.size() == 1 && use->recording.empty();
        }));
        server.control("unload-module module-remap-source");
        EXPECT_TRUE(until([] {
            auto const devices = platform::sound_devices();
            return devices && !devices->microphone;
        }));
    }
    ::setenv("PULSE_SERVER", "unix:/nowhere", 1);
    auto const deaf = AsrPipeline::start({.models = models});
    ::unsetenv("PULSE_SERVER");
    ASSERT_FALSE(deaf);
    EXPECT_EQ(deaf.error().code, ErrorCode::Failed);
    EXPECT_THAT(deaf.error().message, testing::HasSubstr("no sound server"));
}
