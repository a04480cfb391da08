#pragma once

#include <cstddef>
#include <span>
#include <vector>

// Sound as the models want it: how loud each band of pitches is, one frame every 10 ms. Each model has learnt from its
// makers' own way of measuring that, and understands no other.
namespace vembra::speech {

struct Features {
    size_t bands = 0;
    size_t frames = 0;
    std::vector<float> values;
};
Features whisper_features(std::span<float const>); // band by band; always half a minute
Features parakeet_features(std::span<float const>); // band by band
Features speaker_features(std::span<float const>); // frame by frame

} // namespace vembra::speech
