#pragma once

#include "platform/audio_capture.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace vembra::speech {

// The last seconds of a side, by the moment of each sample.
class SampleRing {
public:
    static constexpr int64_t SIZE = int64_t(1) << 17; // 8 s
    SampleRing()
        : m_samples(SIZE)
    {
    }
    void write(int64_t at, std::span<float const>); // what lies between this and the end so far is silence
    // Silence where nothing is known.
    void read(int64_t at, std::span<float>) const;
    int64_t end() const { return m_end; }

private:
    platform::Samples m_samples;
    int64_t m_end = 0;
};

// Takes out of the microphone's sound what it hears of the loudspeaker. All moments are counted in samples.
class EchoCanceller {
public:
    void hear_output(int64_t at, std::span<float const>);
    void hear_microphone(int64_t at, std::span<float const>); // before it is processed
    void process(int64_t at, std::span<float>); // in place
    // Whether what was played is known as far as the microphone's sound up to this moment may hold it.
    bool knows_output_until(int64_t end) const { return m_output.end() >= end - std::min<int64_t>(0, m_delay); }

    // The sides' clocks have moved against each other, or a device is another one now.
    void look_again();
    // Somebody speaks on the loudspeaker, and it isn't known yet whether the microphone hears it.
    bool is_looking() const { return !m_is_settled && m_output_speech > 0; }

private:
    static constexpr size_t TAPS = 1'024; // 64 ms
    void look_for_echo();
    void process_moment(int64_t at, std::span<float>);

    SampleRing m_output;
    SampleRing m_microphone;
    int64_t m_delay = 0; // from the loudspeaker's sound to the first that the filter hears of it
    alignas(32) std::array<float, TAPS> m_weights {}; // the oldest sample's first
    size_t m_hold = 0; // samples for which the filter learns nothing, because the user speaks
    float m_echo_power = 0; // of the last moment

    bool m_is_settled = false;
    int64_t m_output_speech = 0; // samples since the echo was looked for
    int64_t m_output_spoke = 0; // when it last did
    int64_t m_next_look = 0;
    int m_failures = 0;
};

} // namespace vembra::speech
