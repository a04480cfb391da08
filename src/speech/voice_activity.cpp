#include "speech/voice_activity.h"

#include "base/log.h"

#include <algorithm>
#include <cmath>

namespace vembra::speech {

static constexpr int64_t RATE = platform::SAMPLES_PER_SECOND;
static constexpr size_t WINDOW = VoiceModel::WINDOW;
static constexpr float SPEECH = 0.45F; // the least probability
static constexpr size_t MOST_BEFORE = 5'120; // 320 ms
static constexpr size_t SILENT_WINDOWS = 15; // 480 ms end a segment
static constexpr size_t LEAST_SPEECH = 3'840; // 240 ms
static constexpr size_t MOST_SPEECH = 240'000; // 15 s
static constexpr size_t LAST_PAUSES = 64'000; // 4 s, in which long speech is cut

static int64_t ms_of(int64_t samples)
{
    return samples * 1000 / RATE;
}

Result<VoiceModel> VoiceModel::load(std::filesystem::path const& path)
{
    VoiceModel voice(TRY(vector::OnnxModel::load(path, 1)));
    for (char const* const input : {"input", "state"})
        TRY(voice.m_model.input_shape(input));
    voice.m_rate_shape = TRY(voice.m_model.input_shape("sr"));
    std::ranges::replace(voice.m_rate_shape, -1, 1);
    voice.start_over();
    return voice;
}

void VoiceModel::start_over()
{
    m_input.fill(0);
    m_state.assign(2 * 1 * 128, 0);
}

Result<float> VoiceModel::probability(std::span<float const> window)
{
    std::copy(m_input.end() - OVERLAP, m_input.end(), m_input.begin());
    std::ranges::copy(window, m_input.begin() + OVERLAP);
    auto const input = vector::OnnxTensor::over<float>(m_input, {1, OVERLAP + WINDOW});
    auto const state = vector::OnnxTensor::over<float>(m_state, {2, 1, 128});
    auto const rate = vector::OnnxTensor::over<int64_t>({&RATE, 1}, m_rate_shape);
    vector::OnnxModel::Input const inputs[] = {{"input", &input}, {"state", &state}, {"sr", &rate}};
    auto const outputs = TRY(m_model.run(inputs, {"output", "stateN"}));
    auto const score = outputs[0].numbers<float>();
    auto const next = outputs[1].numbers<float>();
    if (score.empty() || next.size() != m_state.size())
        return fail(ErrorCode::Failed, "the voice model's answer has another form");
    std::ranges::copy(next, m_state.begin());
    return std::clamp(score[0], 0.0F, 1.0F);
}

// Loud sound that changes its sign about as often as a voice.
static float probability_by_loudness(std::span<float const> window)
{
    float squares = 0;
    size_t crossings = 0;
    for (size_t i = 0; i < window.size(); ++i) {
        squares += window[i] * window[i];
        crossings += i > 0 && (window[i] < 0) != (window[i - 1] < 0);
    }
    float const rms = std::sqrt(squares / float(window.size()));
    float const crossed = float(crossings) / float(window.size());
    if (!(rms >= 0.006F))
        return 0.05F;
    float const loudness = std::clamp((rms - 0.006F) / 0.06F, 0.0F, 1.0F);
    float const factor = crossed >= 0.015F && crossed <= 0.4F ? 1.0F : 0.45F;
    return std::clamp(0.75F * loudness * factor + 0.25F, 0.0F, 1.0F);
}

float VoiceActivityDetector::probability(std::span<float const> window)
{
    if (m_model) {
        auto const score = m_model->probability(window);
        if (score)
            return *score;
        log::warn("vembra::speech", "The voice model failed, loudness decides now: {}", score.error().message);
        m_model.reset();
    }
    return probability_by_loudness(window);
}

std::vector<SpeechSegment> VoiceActivityDetector::segment_speech(std::span<float const> samples)
{
    std::vector<SpeechSegment> closed;
    m_pending.insert(m_pending.end(), samples.begin(), samples.end());
    size_t at = 0;
    for (; at + WINDOW <= m_pending.size(); at += WINDOW) {
        std::span<float const> const window(m_pending.data() + at, WINDOW);
        float const score = probability(window);
        bool const is_speech = score >= SPEECH;
        if (is_speech && !m_is_speech) {
            m_is_speech = true;
            m_speech_start = m_heard - int64_t(m_before.size());
            m_speech.swap(m_before);
            m_before.clear();
        }
        m_heard += WINDOW;
        Samples& target = m_is_speech ? m_speech : m_before;
        target.insert(target.end(), window.begin(), window.end());
        if (!m_is_speech) {
            if (m_before.size() > MOST_BEFORE)
                m_before.erase(m_before.begin(), m_before.end() - MOST_BEFORE);
            continue;
        }
        m_silent_windows = is_speech ? 0 : m_silent_windows + 1;
        look_for_pause(score);
        if (m_silent_windows == SILENT_WINDOWS) {
            if (auto segment = close_speech())
                closed.push_back(std::move(*segment));
        } else if (m_speech.size() >= MOST_SPEECH) {
            closed.push_back(take_speech(m_pause));
        }
    }
    m_pending.erase(m_pending.begin(), m_pending.begin() + ptrdiff_t(at));
    return closed;
}

// Somebody who speaks on is cut where they most likely draw breath, so that no word is torn apart.
void VoiceActivityDetector::look_for_pause(float probability)
{
    if (m_speech.size() + LAST_PAUSES < MOST_SPEECH || probability > m_pause_probability)
        return;
    m_pause = m_speech.size() - WINDOW / 2;
    m_pause_probability = probability;
}

SpeechSegment VoiceActivityDetector::take_speech(size_t count)
{
    auto const end = m_speech.begin() + ptrdiff_t(count);
    SpeechSegment segment {{m_speech.begin(), end}, ms_of(m_speech_start), ms_of(m_speech_start + int64_t(count))};
    m_speech.erase(m_speech.begin(), end);
    m_speech_start += int64_t(count);
    m_pause_probability = 1;
    return segment;
}

std::optional<SpeechSegment> VoiceActivityDetector::close_speech()
{
    std::optional<SpeechSegment> segment;
    if (m_speech.size() >= LEAST_SPEECH)
        segment = take_speech(m_speech.size());
    m_speech.clear();
    m_is_speech = false;
    m_silent_windows = 0;
    m_pause_probability = 1;
    return segment;
}

std::optional<SpeechSegment> VoiceActivityDetector::finish_segment()
{
    if (m_is_speech)
        m_speech.insert(m_speech.end(), m_pending.begin(), m_pending.end());
    m_heard += int64_t(m_pending.size());
    m_pending.clear();
    m_before.clear();
    if (m_model)
        m_model->start_over();
    return close_speech();
}

} // namespace vembra::speech
