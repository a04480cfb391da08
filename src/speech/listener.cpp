#include "speech/listener.h"

#include <algorithm>
#include <cmath>

namespace vembra::speech {

using platform::AudioFrame;
using platform::AudioSource;

static constexpr int64_t RATE = platform::SAMPLES_PER_SECOND;
static constexpr int64_t UNSURE = RATE / 10; // times of capture are estimates
static constexpr int64_t GAP = RATE; // nobody speaks across it

Listener::Listener(int64_t origin_us, VoiceActivityDetector microphone, VoiceActivityDetector output)
    : m_origin_us(origin_us)
    , m_microphone {AudioSource::Microphone, std::move(microphone)}
    , m_output {AudioSource::SystemLoopback, std::move(output)}
{
}

void Listener::add(Side const& side, SpeechSegment segment, std::vector<HeardSpeech>& closed) const
{
    int64_t const begin_ms = side.begin * 1000 / RATE;
    segment.start_ms = std::max<int64_t>(0, segment.start_ms + begin_ms);
    segment.end_ms = std::max(segment.start_ms, segment.end_ms + begin_ms);
    closed.push_back({side.source, std::move(segment)});
}

// Follows the clock of the capture: sound that is missing moves all that comes later.
void Listener::place(Side& side, AudioFrame const& frame, std::vector<HeardSpeech>& closed)
{
    int64_t const at = (frame.captured_at_us - m_origin_us) * RATE / 1'000'000;
    int64_t const missing = at - side.next.value_or(0);
    if (!side.next || std::abs(missing) > UNSURE) {
        if (missing > GAP) {
            if (auto segment = side.detector.finish_segment())
                add(side, std::move(*segment), closed);
        }
        side.begin += missing;
        side.next = at;
    }
    *side.next += int64_t(frame.samples.size());
}

void Listener::detect(Side& side, std::span<float const> samples, std::vector<HeardSpeech>& closed)
{
    for (SpeechSegment& segment : side.detector.segment_speech(samples))
        add(side, std::move(segment), closed);
}

std::vector<HeardSpeech> Listener::hear(AudioFrame frame)
{
    std::vector<HeardSpeech> closed;
    Side& side = frame.source == AudioSource::Microphone ? m_microphone : m_output;
    place(side, frame, closed);
    detect(side, frame.samples, closed);
    return closed;
}

std::vector<HeardSpeech> Listener::finish()
{
    std::vector<HeardSpeech> closed;
    for (Side* const side : {&m_microphone, &m_output}) {
        if (auto segment = side->detector.finish_segment())
            add(*side, std::move(*segment), closed);
    }
    return closed;
}

} // namespace vembra::speech
