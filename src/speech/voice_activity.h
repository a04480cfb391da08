#pragma once

#include "base/result.h"
#include "platform/audio_capture.h"
#include "vector/onnx_model.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <vector>

namespace vembra::speech {

using platform::Samples;

// One window of sound after the other, and how likely somebody speaks in it.
class VoiceModel {
public:
    static constexpr size_t WINDOW = 512;
    static Result<VoiceModel> load(std::filesystem::path const&);
    Result<float> probability(std::span<float const> window);
    void start_over();

private:
    explicit VoiceModel(vector::OnnxModel model)
        : m_model(std::move(model))
    {
    }
    static constexpr size_t OVERLAP = 64; // the end of the window before, without which it hears nobody
    vector::OnnxModel m_model;
    std::vector<int64_t> m_rate_shape;
    std::array<float, OVERLAP + WINDOW> m_input {};
    std::vector<float> m_state;
};

struct SpeechSegment {
    Samples samples;
    int64_t start_ms = 0; // of the sound that the detector has heard
    int64_t end_ms = 0;
};

// Cuts one side's sound into what is said without a pause.
class VoiceActivityDetector {
public:
    explicit VoiceActivityDetector(std::optional<VoiceModel> model = {}) // judges by loudness without one
        : m_model(std::move(model))
    {
    }
    std::vector<SpeechSegment> segment_speech(std::span<float const>); // those that ended here
    std::optional<SpeechSegment> finish_segment(); // nothing more comes, or only after a gap

private:
    float probability(std::span<float const> window);
    SpeechSegment take_speech(size_t samples);
    std::optional<SpeechSegment> close_speech();
    void look_for_pause(float probability);

    std::optional<VoiceModel> m_model;
    Samples m_pending; // less than a window
    Samples m_before; // the last sound in which nobody spoke
    Samples m_speech;
    bool m_is_speech = false;
    size_t m_silent_windows = 0;
    int64_t m_heard = 0; // samples up to the next window
    int64_t m_speech_start = 0;
    size_t m_pause = 0; // where long speech is cut best
    float m_pause_probability = 1;
};

} // namespace vembra::speech
