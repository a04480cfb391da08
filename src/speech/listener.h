#pragma once

#include "platform/audio_capture.h"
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

// Brings both sides of a conversation onto one clock and cuts out what is said on each.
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
        std::optional<int64_t> next {}; // when the next sample is expected, in samples since the origin
        int64_t begin = 0; // and when the detector's first one was heard
    };
    void place(Side&, platform::AudioFrame const&, std::vector<HeardSpeech>&);
    void detect(Side&, std::span<float const>, std::vector<HeardSpeech>&);
    void add(Side const&, SpeechSegment, std::vector<HeardSpeech>&) const;

    int64_t const m_origin_us;
    Side m_microphone;
    Side m_output;
};

} // namespace vembra::speech
