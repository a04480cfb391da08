#include "speech/diarizer.h"

#include "base/log.h"
#include "platform/audio_capture.h"
#include "speech/features.h"
#include "speech/model_files.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vembra::speech {

static constexpr float SAME_VOICE = 0.6F; // the least similarity
static constexpr size_t MOST_SPEAKERS = 12;
static constexpr size_t TELLING = platform::SAMPLES_PER_SECOND; // shorter pieces say too little about a voice

static void make_unit(std::vector<float>& vector)
{
    float const length = std::sqrt(std::inner_product(vector.begin(), vector.end(), vector.begin(), 0.0F));
    if (length > 1e-8F)
        std::ranges::for_each(vector, [length](float& number) { number /= length; });
}

Diarizer Diarizer::load(SpeechModels const& models)
{
    Diarizer diarizer;
    auto const file = models.verified(SPEAKER_MODEL);
    auto model = file ? vector::OnnxModel::load(*file, 1) : Result<vector::OnnxModel>(fail(file.error()));
    if (model)
        diarizer.m_model = std::move(*model);
    else
        log::warn("vembra::speech", "Voices aren't told apart: {}", model.error().message);
    return diarizer;
}

Result<std::vector<float>> Diarizer::voice_of(std::span<float const> samples)
{
    Features const features = speaker_features(samples);
    auto const sound =
        vector::OnnxTensor::over<float>(features.values, {1, int64_t(features.frames), int64_t(features.bands)});
    vector::OnnxModel::Input const input {"feats", &sound};
    auto const results = TRY(m_model->run({&input, 1}, {"embs"}));
    auto const numbers = results[0].numbers<float>();
    std::vector<float> voice(numbers.begin(), numbers.end());
    make_unit(voice);
    return voice;
}

size_t Diarizer::speaker_of(std::span<float const> samples)
{
    if (!m_model || samples.size() < TELLING)
        return m_last;
    auto const voice = voice_of(samples);
    if (!voice) {
        log::warn("vembra::speech", "Voices aren't told apart any more: {}", voice.error().message);
        m_model.reset();
        return m_last;
    }
    SpeakerCentroid* best = nullptr;
    float similarity = -1;
    for (SpeakerCentroid& speaker : m_speakers) {
        float const found = std::inner_product(voice->begin(), voice->end(), speaker.voice.begin(), 0.0F);
        if (found > similarity) {
            best = &speaker;
            similarity = found;
        }
    }
    if (!best || (similarity < SAME_VOICE && m_speakers.size() < MOST_SPEAKERS)) {
        m_speakers.push_back({*voice});
        return m_last = m_speakers.size();
    }
    for (size_t i = 0; i < voice->size(); ++i)
        best->voice[i] = (best->voice[i] * float(best->merged) + (*voice)[i]) / float(best->merged + 1);
    make_unit(best->voice);
    ++best->merged;
    return m_last = size_t(best - m_speakers.data()) + 1;
}

} // namespace vembra::speech
