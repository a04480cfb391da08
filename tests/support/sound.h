#pragma once

#include "speech/pipeline.h"

#include <filesystem>
#include <string_view>

namespace vembra::test {

// A file of 16-bit sound, as the program hears it. Throws when it is none.
platform::Samples read_sound(std::filesystem::path const& wav);

// A sentence spoken by espeak-ng.
platform::Samples spoken(std::string_view text, std::string_view voice = "en-us+m3");

// Both sides of a conversation as if they had been recorded from the pipeline's start on; all at once.
using OpenSound = decltype(speech::PipelineOptions::open_sound);
OpenSound recorded(platform::Samples microphone, platform::Samples output);

} // namespace vembra::test
