#include "speech/listener.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vembra::speech {

using platform::AudioFrame;
using platform::AudioSource;

static constexpr int64_t RATE = platform::SAMPLES_PER_SECOND;
static constexpr int64_t UNSURE = RATE / 4; // times of capture are estimates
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

// The moment of a frame's first sample. It follows the one before, unless the clock of the capture says clearly that
// sound is missing.
int64_t Listener::place(Side& side, AudioFrame const& frame)
{
    int64_t const at = (frame.captured_at_us - m_origin_us) * RATE / 1'000'000;
    if (!side.next || std::abs(at - *side.next) > UNSURE) {
        if (side.next)
            m_canceller.look_again();
        side.next = at;
    }
    return std::exchange(*side.next, *side.next + int64_t(frame.samples.size()));
}

void Listener::detect(Side& side, int64_t at, std::span<float const> samples, std::vector<HeardSpeech>& closed)
{
    int64_t const missing = at - side.detected;
    if (missing > GAP) {
        if (auto segment = side.detector.finish_segment())
            add(side, std::move(*segment), closed);
    }
    side.begin += missing;
    side.detected = at + int64_t(samples.size());
    for (SpeechSegment& segment : side.detector.segment_speech(samples))
        add(side, std::move(segment), closed);
}

std::vector<HeardSpeech> Listener::hear(AudioFrame frame)
{
    std::vector<HeardSpeech> closed;
    if (frame.source == AudioSource::Microphone) {
        int64_t const at = place(m_microphone, frame);
        m_canceller.hear_microphone(at, frame.samples);
        m_waiting.push_back({at, std::move(frame.samples)});
    } else {
        int64_t const at = place(m_output, frame);
        m_canceller.hear_output(at, frame.samples);
        m_is_output_late = false;
        detect(m_output, at, frame.samples, closed);
    }
    hear_user(closed);
    return closed;
}

void Listener::hear_user(std::vector<HeardSpeech>& closed, bool is_over)
{
    constexpr int64_t PATIENCE = 3 * RATE; // an idle output takes its time to begin
    constexpr int64_t MOST_LOOKING = 6 * RATE;
    while (!m_waiting.empty()) {
        auto& [at, samples] = m_waiting.front();
        int64_t const waited = *m_microphone.next - at;
        bool const is_known = m_canceller.knows_output_until(at + int64_t(samples.size()));
        if (!is_known && !is_over && !m_is_output_late && waited < PATIENCE)
            return;
        m_is_output_late = m_is_output_late || !is_known;
        if (m_canceller.is_looking() && !is_over && waited < MOST_LOOKING) {
            m_was_looking = true;
            return;
        }
        // The first words on the loudspeaker teach how it sounds in the microphone, so they are heard twice.
        if (std::exchange(m_was_looking, false)) {
            for (Waiting const& waiting : m_waiting) {
                Samples lesson = waiting.samples;
                m_canceller.process(waiting.at, lesson);
            }
        }
        m_canceller.process(at, samples);
        detect(m_microphone, at, samples, closed);
        m_waiting.pop_front();
    }
}

std::vector<HeardSpeech> Listener::finish()
{
    std::vector<HeardSpeech> closed;
    hear_user(closed, true);
    for (Side* const side : {&m_microphone, &m_output}) {
        if (auto segment = side->detector.finish_segment())
            add(*side, std::move(*segment), closed);
    }
    return closed;
}

} // namespace vembra::speech
