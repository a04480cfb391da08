#pragma once

#include "base/result.h"
#include "platform/audio_capture.h"
#include "speech/models.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

// Sound becomes words. All of it happens on this machine and in memory: no sound is ever written to a file.
namespace vembra::speech {

// What one speaker said without a pause.
struct LabeledUtterance {
    std::string id;
    std::string speaker_id; // "you", or "speaker_1" and so on, by first appearance
    std::string speaker_label; // "You", "Speaker 1", or the name that the user gave
    std::string channel; // "mic" or "loopback"
    std::string text;
    int64_t start_ms = 0; // since PipelineOptions::started_at_ms
    int64_t end_ms = 0;
    float confidence = 1;
};

struct PipelineStatus {
    // The loudest of the last moment, from 0 to 1.
    float microphone_level = 0;
    float output_level = 0;
    int64_t behind_ms = 0; // how much speech waits to be written down
    std::string trouble; // what the user should know now, in words; empty when all is well
};

struct PipelineOptions {
    SpeechModels models;
    AsrEngine engine = AsrEngine::MoonshineV2;
    int64_t started_at_ms = 0; // when the meeting began; now when it is 0

    // Called in the order in which people finished speaking, one call at a time, on a thread of the pipeline. It may
    // take its time: what is said meanwhile waits in memory.
    std::function<void(LabeledUtterance)> on_utterance;
    // PipelineStatus::trouble has changed. Called on threads of the pipeline; must not call the pipeline.
    std::function<void(std::string const& trouble)> on_trouble;
    // Asked for each piece of sound; what comes while it is false is dropped at once.
    std::function<bool()> may_hear;

    // Where the sound comes from, when it isn't this machine's own.
    std::function<Result<std::unique_ptr<platform::AudioCapture>>(platform::AudioReceiver&)> open_sound;
};

// Listens to both sides of a conversation and tells who said what. The models are loaded behind the caller's back;
// nothing that is said meanwhile is lost.
class AsrPipeline {
public:
    // ErrorCode::NotFound when no recogniser is installed; any other error when there is nothing to listen to.
    static Result<std::unique_ptr<AsrPipeline>> start(PipelineOptions);
    ~AsrPipeline(); // without stop(), what isn't written down yet is dropped

    std::string capture_mode() const; // as meetings store it: "pipewire", or "mic_only" when the output can't be heard
    PipelineStatus status() const;
    // Holds for what is written down from now on.
    void rename_speaker(std::string speaker_id, std::string label);
    // While it rests, the microphone is free. What was said before is written down.
    void rest(bool);
    // Stops listening and returns when everything that was heard is written down.
    void stop();

private:
    struct State;
    explicit AsrPipeline(std::unique_ptr<State>);
    std::unique_ptr<State> const m_state;
};

} // namespace vembra::speech
