// What it costs to listen to an hour of conversation, beside the recogniser: echo and the search for speech.
#include "cost.h"
#include "speech/listener.h"
#include "speech/model_files.h"
#include "support/sound.h"

#include <fmt/format.h>

using namespace vembra;
using namespace vembra::speech;

int main()
{
    SpeechModels const models(test::speech_models(), "");
    auto const detector = [&] {
        return VoiceActivityDetector(VoiceModel::load(*models.verified(VOICE_MODEL)).value());
    };
    Listener listener(0, detector(), detector());

    // A minute of it. The microphone hears the loudspeaker.
    test::Conversation minute;
    size_t sentences = 0;
    for (double at = 0; at < 54; at += 6) {
        minute.say(minute.output, at, "the customer has a meeting about the budget", "en-us+f3");
        minute.say(minute.microphone, at + 3, "the report is due on monday", "en-us+m3");
        sentences += 2;
    }
    minute.add_echo(130, 0.4F);
    constexpr int MINUTES = 60;
    constexpr size_t FRAME = platform::SAMPLES_PER_SECOND / 50;
    for (auto* const side : {&minute.microphone, &minute.output})
        side->resize(60 * platform::SAMPLES_PER_SECOND);

    size_t heard = 0;
    double const before = bench::processor_ms();
    for (int i = 0; i < MINUTES; ++i) {
        for (size_t at = 0; at < minute.output.size(); at += FRAME) {
            int64_t const now_us = int64_t(i) * 60'000'000 + int64_t(at) * 1'000'000 / platform::SAMPLES_PER_SECOND;
            for (auto const source : {platform::AudioSource::SystemLoopback, platform::AudioSource::Microphone}) {
                auto const& side = source == platform::AudioSource::Microphone ? minute.microphone : minute.output;
                auto const begin = side.begin() + ptrdiff_t(at);
                heard += listener.hear({source, now_us, {begin, begin + FRAME}}).size();
            }
        }
        if (i == 4 || i == MINUTES - 1)
            fmt::print("minute {:2}: {} of memory\n", i + 1, bench::memory_of_this_program());
    }
    heard += listener.finish().size();
    double const spent = bench::processor_ms() - before;
    fmt::print("{:.1f} s of processor time for an hour, {:.1f} % of one processor; {} of {} sentences heard\n",
        spent / 1000, spent / (MINUTES * 600.0), heard, sentences * MINUTES);
}
