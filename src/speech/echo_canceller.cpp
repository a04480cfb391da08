#include "speech/echo_canceller.h"

#include "base/log.h"

#include <algorithm>
#include <cmath>
#include <kiss_fftr.h>
#include <memory>

namespace vembra::speech {

using platform::Samples;

static constexpr int64_t RATE = platform::SAMPLES_PER_SECOND;
static constexpr size_t WINDOW = 49'152; // 3 s in which an echo is looked for

void SampleRing::write(int64_t at, std::span<float const> samples)
{
    auto const put = [this](int64_t moment, float sample) { m_samples[size_t(moment) % SIZE] = sample; };
    for (int64_t moment = std::max(m_end, at - SIZE); moment < at; ++moment)
        put(moment, 0);
    for (size_t i = 0; i < samples.size(); ++i)
        put(at + int64_t(i), samples[i]);
    m_end = at + int64_t(samples.size());
}

void SampleRing::read(int64_t at, std::span<float> samples) const
{
    for (size_t i = 0; i < samples.size(); ++i) {
        int64_t const moment = at + int64_t(i);
        bool const is_known = moment >= 0 && moment < m_end && moment >= m_end - SIZE;
        samples[i] = is_known ? m_samples[size_t(moment) % SIZE] : 0;
    }
}

void EchoCanceller::hear_output(int64_t at, std::span<float const> samples)
{
    constexpr float SPEECH = 0.01F;
    m_output.write(at, samples);
    if (std::ranges::none_of(samples, [](float sample) { return std::abs(sample) > SPEECH; }))
        return;
    m_output_speech += int64_t(samples.size());
    m_output_spoke = m_output.end();
}

void EchoCanceller::hear_microphone(int64_t at, std::span<float const> samples)
{
    constexpr int64_t ENOUGH = RATE;
    m_microphone.write(at, samples);
    // A short word is all that there is when nothing follows it.
    bool const is_all = m_output_speech > 0 && m_microphone.end() > m_output_spoke + ENOUGH;
    if ((m_output_speech >= ENOUGH || is_all) && m_microphone.end() >= m_next_look)
        look_for_echo();
}

void EchoCanceller::look_again()
{
    m_is_settled = false;
    m_failures = 0;
    m_output_speech = 0;
    m_next_look = m_microphone.end() + int64_t(WINDOW); // until all that is compared is new
}

// The echo may come later than the filter reaches back. How the microphone answers to what was played shows where it
// begins.
void EchoCanceller::look_for_echo()
{
    constexpr size_t TRANSFORM = 2 * WINDOW;
    constexpr int64_t EARLIEST = -RATE / 10; // times of capture are estimates
    constexpr int64_t LATEST = RATE / 2;
    constexpr int64_t MARGIN = RATE / 100;
    constexpr float CLEAR = 8; // times as strong as the answers at other moments

    struct Release {
        void operator()(kiss_fftr_state* plan) const { kiss_fftr_free(plan); }
    };
    using Plan = std::unique_ptr<kiss_fftr_state, Release>;
    Plan const forth(kiss_fftr_alloc(TRANSFORM, 0, nullptr, nullptr));
    Plan const back(kiss_fftr_alloc(TRANSFORM, 1, nullptr, nullptr));
    int64_t const begin = std::min(m_output.end(), m_microphone.end()) - int64_t(WINDOW);
    auto const lines_of = [&](SampleRing const& side) {
        Samples sound(TRANSFORM);
        side.read(begin, std::span(sound).first(WINDOW));
        WipedVector<kiss_fft_cpx> lines(TRANSFORM / 2 + 1);
        kiss_fftr(forth.get(), sound.data(), lines.data());
        return lines;
    };
    WipedVector<kiss_fft_cpx> const output = lines_of(m_output);
    WipedVector<kiss_fft_cpx> answer = lines_of(m_microphone);
    double energy = 0;
    for (kiss_fft_cpx const line : output)
        energy += line.r * line.r + line.i * line.i;
    float const least = float(energy / double(output.size())) * 0.01F + 1e-9F;
    for (size_t i = 0; i < answer.size(); ++i) {
        auto const [r, im] = output[i];
        float const scale = 1 / (r * r + im * im + least);
        answer[i] = {(answer[i].r * r + answer[i].i * im) * scale, (answer[i].i * r - answer[i].r * im) * scale};
    }
    Samples strengths(TRANSFORM);
    kiss_fftri(back.get(), answer.data(), strengths.data());

    int64_t lag = 0;
    float strongest = 0;
    double squares = 0;
    for (int64_t i = EARLIEST; i < LATEST; ++i) {
        float const strength = std::abs(strengths[size_t(i + int64_t(TRANSFORM)) % TRANSFORM]);
        squares += strength * strength;
        if (strength > strongest) {
            strongest = strength;
            lag = i;
        }
    }
    bool const is_echo = strongest > CLEAR * float(std::sqrt(squares / double(LATEST - EARLIEST)));
    m_output_speech = 0;
    m_failures = is_echo ? 0 : m_failures + 1;
    m_is_settled = m_is_settled || is_echo || m_failures >= 3;
    // Who wears headphones has none: it is looked for less and less.
    int64_t const pause = is_echo ? 60 : std::min(60, 1 << std::min(m_failures, 6));
    m_next_look = m_microphone.end() + pause * RATE;
    int64_t const reach = lag - m_delay;
    if (!is_echo || (reach >= MARGIN / 4 && reach < int64_t(TAPS) / 2))
        return;
    m_delay = lag - MARGIN;
    m_weights.fill(0);
    log::debug("vembra::speech", "The microphone hears the loudspeaker after {} ms", lag * 1000 / RATE);
}

void EchoCanceller::process(int64_t at, std::span<float> samples)
{
    constexpr size_t MOMENT = RATE / 50;
    for (size_t done = 0; done < samples.size(); done += MOMENT)
        process_moment(at + int64_t(done), samples.subspan(done, std::min(MOMENT, samples.size() - done)));
}

void EchoCanceller::process_moment(int64_t at, std::span<float> samples)
{
    constexpr float STEP = 0.35F;
    constexpr float MOST_WEIGHT = 4;
    constexpr float SILENCE = 1e-4F;
    constexpr float USER_SPEAKS = 0.65F; // times as loud as the loudspeaker's sound
    constexpr size_t HOLD = 400; // 25 ms

    Samples played(TAPS - 1 + samples.size());
    m_output.read(at - m_delay - int64_t(TAPS) + 1, played);
    float peak = 0;
    for (float const sample : played)
        peak = std::max(peak, std::abs(sample));
    if (peak == 0)
        return;
    float echoes = 0;
    float rests = 0;
    float energy = 0;
    for (float const sample : std::span(played).first(TAPS - 1))
        energy += sample * sample;

    for (size_t i = 0; i < samples.size(); ++i) {
        float const* const heard = played.data() + i;
        energy += heard[TAPS - 1] * heard[TAPS - 1];
        constexpr size_t LANES = 8; // sums that the processor adds up at once
        std::array<float, LANES> sums {};
        for (size_t tap = 0; tap < TAPS; tap += LANES)
            for (size_t lane = 0; lane < LANES; ++lane)
                sums[lane] += m_weights[tap + lane] * heard[tap + lane];
        float echo = 0;
        for (float const sum : sums)
            echo += sum;
        float const sample = samples[i];
        float const rest = sample - echo;
        if (peak > SILENCE && std::abs(sample) > USER_SPEAKS * peak)
            m_hold = HOLD;
        else if (m_hold > 0)
            --m_hold;
        if (m_hold == 0 && energy > SILENCE) {
            float const step = STEP * rest / (energy + 0.001F);
            for (size_t tap = 0; tap < TAPS; ++tap)
                m_weights[tap] += step * heard[tap];
        }
        energy = std::max(0.0F, energy - heard[0] * heard[0]);
        samples[i] = std::clamp(rest, -1.0F, 1.0F);
        echoes += echo * echo;
        rests += rest * rest;
    }
    // A recogniser would understand the little that a filter leaves of an echo, and that comes from a room's far walls.
    constexpr float REMAINDER = 0.1F;
    constexpr float FADING = 0.8F;
    m_echo_power = std::max(echoes / float(samples.size()), m_echo_power * FADING);
    if (rests / float(samples.size()) < REMAINDER * m_echo_power)
        std::ranges::fill(samples, 0.0F);
    for (float& weight : m_weights)
        weight = std::clamp(weight, -MOST_WEIGHT, MOST_WEIGHT);
}

} // namespace vembra::speech
