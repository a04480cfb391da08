#include "speech/pipeline.h"

#include "support/sound.h"
#include "support/temporary_home.h"

#include <atomic>
#include <condition_variable>
#include <fstream>
#include <gmock/gmock.h>
#include <mutex>

using namespace vembra;
using namespace vembra::speech;
using testing::ElementsAre;

namespace {
constexpr std::string_view USER = "en-us+m3";
constexpr std::string_view ANNA = "en-us+f3";
constexpr std::string_view BEN = "en-us+m1";

// Links to some of the small models.
struct Installed {
    test::TemporaryHome home;
    SpeechModels models {home.path(), "https://hub.invalid"};

    explicit Installed(std::filesystem::path const& from, std::vector<std::string> const& recognisers)
    {
        std::filesystem::create_directories(models.folder());
        for (auto const& file : std::filesystem::directory_iterator(from / "asr")) {
            std::string const name = file.path().filename();
            bool const is_shared = name.starts_with("silero") || name.starts_with("wespeaker");
            if (is_shared
                || std::ranges::any_of(recognisers, [&](auto const& begin) { return name.starts_with(begin); }))
                std::filesystem::copy(file.path(), models.folder() / name);
        }
    }
};

struct Written {
    std::vector<std::string> lines; // "You: hello"
    std::vector<LabeledUtterance> utterances;
    std::vector<std::string> troubles;
};

Written write_down(SpeechModels const& models, std::vector<test::Conversation> conversations, AsrEngine engine = {})
{
    Written written;
    auto const pipeline = AsrPipeline::start({
        .models = models,
        .engine = engine,
        .on_utterance =
            [&](LabeledUtterance said) {
                written.lines.push_back(said.speaker_label + ": " + said.text);
                written.utterances.push_back(std::move(said));
            },
        .on_trouble = [&](std::string const& trouble) { written.troubles.push_back(trouble); },
        .open_sound = test::recorded(std::move(conversations)),
    });
    if (pipeline)
        (*pipeline)->stop();
    else
        written.troubles.push_back(pipeline.error().message);
    return written;
}
} // namespace

TEST(AsrPipeline, writes_down_who_says_what_though_the_microphone_hears_the_others_too)
{
    Installed const installed(test::speech_models(), {"moonshine"});
    test::Conversation call;
    call.say(call.output, 0.5, "hello, the meeting is about the budget", ANNA);
    call.say(call.microphone, 4.5, "hello, the customer wants a report on friday", USER);
    call.say(call.output, 9, "the project is due on monday", BEN);
    call.say(call.output, 13, "the customer gets the report on monday", ANNA);
    call.say(call.microphone, 17, "monday, the deadline", USER);
    call.add_echo(130, 0.4F);
    Written const written = write_down(installed.models, {call});
    EXPECT_THAT(written.lines,
        ElementsAre("Speaker 1: hello meeting budget", "You: hello customer report friday", "Speaker 2: project monday",
            "Speaker 1: customer report monday", "You: monday deadline"));
    EXPECT_THAT(written.troubles, ElementsAre());
    ASSERT_EQ(written.utterances.size(), 5);
    EXPECT_EQ(written.utterances[2].speaker_id, "speaker_2");
    EXPECT_EQ(written.utterances[2].channel, "loopback");
    EXPECT_NEAR(double(written.utterances[2].start_ms), 9'000, 500);
    EXPECT_EQ(written.utterances[4].speaker_id, "you");
    EXPECT_EQ(written.utterances[4].channel, "mic");
}

TEST(AsrPipeline, takes_no_echo_for_the_user)
{
    Installed const installed(test::speech_models(), {"moonshine"});
    std::vector<test::Conversation> calls; // each with another loudspeaker
    for (int const late_ms : {10, 450, 200}) {
        test::Conversation& call = calls.emplace_back();
        for (int i = 0; i < 4; ++i)
            call.say(call.output, 0.5 + 4 * i, "hello, the project is due on friday", ANNA);
        call.add_echo(late_ms, 0.5F);
    }
    EXPECT_EQ(
        write_down(installed.models, calls).lines, std::vector<std::string>(12, "Speaker 1: hello project friday"));
}

TEST(AsrPipeline, takes_another_recogniser_where_the_preferred_one_finds_no_words)
{
    auto const models = test::speech_models();
    struct Case {
        std::vector<std::string> installed;
        AsrEngine preferred;
        float confidence;
    };
    test::Conversation sentence;
    sentence.say(sentence.microphone, 0.5, "hello, the customer is in the café", USER);
    for (auto const& [names, preferred, confidence] : {
             Case {{"moonshine", "parakeet", "whisper"}, AsrEngine::MoonshineV2, 0.94F},
             Case {{"moonshine", "parakeet", "whisper"}, AsrEngine::ParakeetTdt06b, 0.96F},
             Case {{"moonshine", "parakeet", "whisper"}, AsrEngine::WhisperCpp, 0.92F},
             Case {{"moonshine"}, AsrEngine::ParakeetTdt06b, 0.93F},
             Case {{"moonshine", "whisper_small"}, AsrEngine::WhisperCpp, 0.91F}, // without its list of words
             Case {{"whisper"}, AsrEngine::MoonshineV2, 0.92F},
         }) {
        Installed const installed(models, names);
        Written const written = write_down(installed.models, {sentence}, preferred);
        ASSERT_THAT(written.lines, ElementsAre("You: hello customer café")) << testing::PrintToString(names);
        EXPECT_EQ(written.utterances[0].confidence, confidence) << testing::PrintToString(names);
    }
}

TEST(AsrPipeline, tells_when_nothing_can_be_written_down)
{
    Installed const installed(test::speech_models(), {"moonshine"});
    test::Conversation sentence;
    sentence.say(sentence.microphone, 0.5, "hello", USER);
    std::ofstream(installed.models.folder() / "moonshine_v2_decoder_int8.onnx") << "no model";
    Written const written = write_down(installed.models, {sentence});
    EXPECT_THAT(written.lines, ElementsAre());
    EXPECT_THAT(written.troubles, ElementsAre(testing::StartsWith("No speech model works")));

    ASSERT_TRUE(installed.models.remove("moonshine_v2"));
    auto const none = AsrPipeline::start({.models = installed.models});
    ASSERT_FALSE(none);
    EXPECT_EQ(none.error().code, ErrorCode::NotFound);
}

TEST(AsrPipeline, loses_nothing_when_writing_is_slower_than_speaking)
{
    Installed const installed(test::speech_models(), {"moonshine"});
    test::Conversation call;
    std::vector<std::string> expected;
    for (int i = 0; i < 20; ++i) {
        call.say(call.microphone, 3 * i, i % 2 ? "friday" : "monday", USER);
        expected.push_back(i % 2 ? "friday" : "monday");
    }
    std::mutex mutex;
    std::condition_variable changed;
    bool is_slow = true;
    std::vector<std::string> written;
    auto const pipeline = AsrPipeline::start({.models = installed.models,
        .on_utterance =
            [&](LabeledUtterance said) {
                std::unique_lock lock(mutex);
                changed.wait(lock, [&] { return !is_slow; });
                written.push_back(said.text);
            },
        .open_sound = test::recorded({call})});
    ASSERT_TRUE(pipeline) << pipeline.error().message;
    for (int tries = 0; tries < 600 && (*pipeline)->status().behind_ms < 10'000; ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_GE((*pipeline)->status().behind_ms, 10'000);
    {
        std::lock_guard const lock(mutex);
        is_slow = false;
        changed.notify_all();
    }
    (*pipeline)->stop();
    EXPECT_EQ(written, expected);
    EXPECT_EQ((*pipeline)->status().behind_ms, 0);

    // Who quits the program in mid-meeting doesn't wait for the rest.
    std::atomic<int> count = 0;
    auto quitting = AsrPipeline::start({.models = installed.models,
        .on_utterance =
            [&](LabeledUtterance const&) {
                ++count;
                count.notify_all();
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            },
        .open_sound = test::recorded({call})});
    ASSERT_TRUE(quitting);
    count.wait(0);
    quitting->reset();
    EXPECT_LT(count, 10);
}

TEST(AsrPipeline, cuts_a_long_speech_between_words)
{
    Installed const installed(test::speech_models(), {"moonshine"});
    std::string speech;
    std::string expected;
    for (int i = 0; i < 12; ++i) {
        speech += "the customer has a meeting about the budget and the project and ";
        expected += "customer meeting budget project ";
    }
    test::Conversation call;
    call.say(call.microphone, 0, speech, USER);
    std::string written;
    for (LabeledUtterance const& said : write_down(installed.models, {call}).utterances) {
        EXPECT_LE(said.end_ms - said.start_ms, 15'100);
        written += said.text + " ";
    }
    EXPECT_EQ(written, expected);
}
