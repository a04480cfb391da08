#pragma once

#include "speech/pipeline.h"

#include <filesystem>
#include <string_view>
#include <vector>

namespace vembra::test {

// A file of 16-bit sound, as the program hears it. Throws when it is none.
platform::Samples read_sound(std::filesystem::path const& wav);

// A sentence spoken by espeak-ng.
platform::Samples spoken(std::string_view text, std::string_view voice = "en-us+m3");

// The folder with small models that understand ten words. The first call of all makes it. Throws where it can't be
// made.
std::filesystem::path speech_models();

// What both sides of a conversation hear.
struct Conversation {
    platform::Samples microphone;
    platform::Samples output;

    void say(platform::Samples& side, double at_seconds, std::string_view text, std::string_view voice);
    void add_echo(int late_ms, float loudness); // of the output, in the microphone
};

// Both sides of conversations as if they had been recorded from the pipeline's start on; all at once. Between two of
// them nothing was heard for some seconds, as when a device is changed.
using OpenSound = decltype(speech::PipelineOptions::open_sound);
OpenSound recorded(std::vector<Conversation>);

} // namespace vembra::test
