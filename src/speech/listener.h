#pragma once

#include "platform/audio_capture.h"
#include "speech/echo_canceller.h"
#include "speech/voice_activity.h"

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

namespace vembra::speech {

struct HeardSpeech {
    platform::AudioSource source;
    SpeechSegment segment; // its times count from the listener's origin
};

// Brings both sides of a conversation onto one clock, takes the others' voices out of the microphone's sound and cuts
// out what is said on each side.
class Listener {
public:
    // Both detectors stand for one side each. `origin_us` is the moment from which times count.
    Listener(int64_t origin_us, VoiceActivityDetector microphone, VoiceActivityDetector output);

    std::vector<HeardSpeech> hear(platform::AudioFrame); // what ended with this
    std::vector<HeardSpeech> finish();

private:
    struct Side {
        platform::AudioSource source;
        VoiceActivityDetector detector;
        // Moments in samples since the origin.
        std::optional<int64_t> next {}; // when the next sample is expected
        int64_t detected = 0; // up to where the detector has heard
        int64_t begin = 0; // the detector's own beginning, as if there had been no gaps
    };
    struct Waiting {
        int64_t at;
        Samples samples;
    };
    int64_t place(Side&, platform::AudioFrame const&);
    void hear_user(std::vector<HeardSpeech>&, bool is_over = false);
    void detect(Side&, int64_t at, std::span<float const>, std::vector<HeardSpeech>&);
    void add(Side const&, SpeechSegment, std::vector<HeardSpeech>&) const;

    int64_t const m_origin_us;
    Side m_microphone;
    Side m_output;
    EchoCanceller m_canceller;
    std::deque<Waiting> m_waiting; // the microphone's sound, until it is known what was played meanwhile
    bool m_is_output_late = false;
    bool m_was_looking = false;
};

} // namespace vembra::speech
