#pragma once

#include "speech/models.h"
#include "vector/onnx_model.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vembra::speech {

// Tells the voices of one meeting apart. Without its model all of them are one speaker.
class Diarizer {
public:
    static Diarizer load(SpeechModels const&);

    size_t speaker_of(std::span<float const> samples); // 1 is who spoke first

private:
    struct SpeakerCentroid {
        std::vector<float> voice; // of length 1
        size_t merged = 1;
    };
    Result<std::vector<float>> voice_of(std::span<float const> samples);

    std::optional<vector::OnnxModel> m_model;
    std::vector<SpeakerCentroid> m_speakers;
    size_t m_last = 1;
};

} // namespace vembra::speech
