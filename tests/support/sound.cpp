#include "support/sound.h"

#include "base/hex.h"
#include "base/time.h"
#include "places.h"
#include "platform/files.h"
#include "support/program.h"

#include <fmt/format.h>
#include <stdexcept>

namespace vembra::test {

using platform::AudioFrame;
using platform::AudioSource;
using platform::SAMPLES_PER_SECOND;

platform::Samples read_sound(std::filesystem::path const& wav)
{
    auto const content = platform::read_file(wav);
    if (!content || !*content)
        throw std::runtime_error("no sound file: " + wav.string());
    std::string_view const bytes = text_of(ByteView(**content));
    size_t const data = bytes.find("data");
    if (!bytes.starts_with("RIFF") || data == bytes.npos)
        throw std::runtime_error("no sound file: " + wav.string());
    auto const number = [&](size_t at, size_t size) {
        uint32_t value = 0;
        for (size_t i = 0; i < size; ++i)
            value |= uint32_t(uint8_t(bytes.at(at + i))) << 8 * i;
        return value;
    };
    size_t const channels = number(22, 2);
    double const step = double(number(24, 4)) / SAMPLES_PER_SECOND;
    size_t const frames = (bytes.size() - data - 8) / 2 / channels;
    auto const sample = [&](size_t frame) {
        return frame < frames ? float(int16_t(number(data + 8 + frame * 2 * channels, 2))) / 32768 : 0;
    };
    platform::Samples samples;
    for (double at = 0; at < double(frames); at += step) {
        float const part = float(at - double(size_t(at)));
        samples.push_back(sample(size_t(at)) * (1 - part) + sample(size_t(at) + 1) * part);
    }
    return samples;
}

platform::Samples spoken(std::string_view text, std::string_view voice)
{
    std::string const file = output_of("mktemp --suffix=.wav");
    std::string const path = file.substr(0, file.find('\n'));
    std::string const said = output_of(fmt::format("espeak-ng -v {} -s 150 -w {} '{}'", voice, path, text));
    platform::Samples samples = said == "exit 0" ? read_sound(path) : platform::Samples();
    std::filesystem::remove(path);
    if (samples.empty())
        throw std::runtime_error(said);
    return samples;
}

std::filesystem::path speech_models()
{
    std::string const said = output_of(VEMBRA_SOURCE_DIR "/tests/support/speech_models.py");
    if (!said.ends_with("\nexit 0"))
        throw std::runtime_error(said);
    std::string_view const printed = std::string_view(said).substr(0, said.rfind('\n'));
    return printed.substr(printed.rfind('\n') + 1);
}

void Conversation::say(platform::Samples& side, double at_seconds, std::string_view text, std::string_view voice)
{
    platform::Samples const speech = spoken(text, voice);
    size_t const at = size_t(at_seconds * SAMPLES_PER_SECOND);
    side.resize(std::max(side.size(), at + speech.size()));
    for (size_t i = 0; i < speech.size(); ++i)
        side[at + i] += speech[i];
}

void Conversation::add_echo(int late_ms, float loudness)
{
    // Straight from the loudspeaker, and from the walls of a room.
    struct Way {
        double longer_ms;
        float part;
    };
    for (auto const& [longer_ms, part] : {Way {0, 1}, Way {3.7, 0.5F}, Way {11, 0.35F}, Way {29, 0.2F}, Way {53, 0.12F},
             Way {97, 0.05F}, Way {151, 0.02F}}) {
        size_t const late = size_t((late_ms + longer_ms) * SAMPLES_PER_SECOND / 1000);
        microphone.resize(std::max(microphone.size(), output.size() + late));
        for (size_t i = 0; i < output.size(); ++i)
            microphone[i + late] += output[i] * loudness * part;
    }
}

namespace {
struct NoCapture : platform::AudioCapture {
    bool hears(AudioSource) const override { return true; }
};
} // namespace

OpenSound recorded(std::vector<Conversation> conversations)
{
    return [conversations = std::move(conversations)](
               platform::AudioReceiver& receiver) -> Result<std::unique_ptr<platform::AudioCapture>> {
        constexpr size_t FRAME = SAMPLES_PER_SECOND / 50;
        constexpr int64_t FRAME_US = 20'000;
        constexpr int64_t GAP_US = 3'000'000;
        int64_t now_us = system_clock().monotonic_ns() / 1000;
        for (auto const& [microphone, output] : conversations) {
            for (size_t at = 0; at < std::max(microphone.size(), output.size()); at += FRAME) {
                for (AudioSource const source : {AudioSource::Microphone, AudioSource::SystemLoopback}) {
                    auto const& side = source == AudioSource::Microphone ? microphone : output;
                    AudioFrame frame {source, now_us, {}};
                    auto const begin = side.begin() + ptrdiff_t(std::min(at, side.size()));
                    frame.samples.assign(begin, begin + std::min<ptrdiff_t>(FRAME, side.end() - begin));
                    frame.samples.resize(FRAME); // silence behind the end
                    receiver.hear(std::move(frame));
                }
                now_us += FRAME_US;
            }
            now_us += GAP_US;
        }
        return std::make_unique<NoCapture>();
    };
}

} // namespace vembra::test
