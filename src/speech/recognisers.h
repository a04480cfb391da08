#pragma once

#include "base/result.h"
#include "speech/models.h"

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace vembra::speech {

// Turns what one person said without a pause into text; an empty one when there were no words.
class Recogniser {
public:
    virtual ~Recogniser() = default;
    virtual Result<std::string> transcribe(std::span<float const> samples) = 0;
};
Result<std::unique_ptr<Recogniser>> load_moonshine(SpeechModels const&);
Result<std::unique_ptr<Recogniser>> load_parakeet(SpeechModels const&);
Result<std::unique_ptr<Recogniser>> load_whisper(SpeechModels const&);

struct AsrTranscript {
    std::string text; // empty when nobody said a word
    float confidence = 0;
};

// The installed recognisers, one after the other until one finds words. Each is loaded when it is needed.
class SpeechRecognizers {
public:
    SpeechRecognizers(SpeechModels models, AsrEngine preferred);

    // Loads the first one that works, so that the first words needn't wait for it.
    Result<void> prepare();
    // An error when none of them works.
    Result<AsrTranscript> transcribe_segment(std::span<float const> samples);

private:
    struct Link;
    Result<Recogniser*> load(Link&);

    struct Link {
        AsrEngine engine;
        float confidence; // of its texts
        std::unique_ptr<Recogniser> recogniser;
        std::optional<Error> broken {}; // why it can't be loaded
    };
    SpeechModels const m_models;
    std::array<Link, 3> m_chain;
};

} // namespace vembra::speech
