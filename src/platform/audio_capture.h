#pragma once

#include "base/result.h"
#include "base/wiped_memory.h"

#include <cstdint>
#include <memory>
#include <optional>

// What this machine hears and plays. Sound stays in memory, and is wiped there when nobody needs it any more.
namespace vembra::platform {

inline constexpr int SAMPLES_PER_SECOND = 16'000;
using Samples = WipedVector<float>; // one channel, from -1 to 1

enum class AudioSource : uint8_t {
    Microphone,
    SystemLoopback, // what the machine plays: the others in a call
};

struct AudioFrame {
    AudioSource source = AudioSource::Microphone;
    int64_t captured_at_us = 0; // when the first sample was heard; counts with Clock::monotonic_ns()
    Samples samples;
};

// Hears what is captured. Both are called on the capture's own thread and must not wait for long.
class AudioReceiver {
public:
    virtual ~AudioReceiver() = default;
    virtual void hear(AudioFrame) = 0;
    // A source that was heard is gone, or (without an error) one is heard now. The capture goes on either way.
    virtual void tell(AudioSource, std::optional<Error> trouble) = 0;
};

// Runs until it is destroyed; afterwards the receiver hears nothing more. It follows the user to another microphone or
// another output.
class AudioCapture {
public:
    virtual ~AudioCapture() = default;
    virtual bool hears(AudioSource) const = 0;
};
// An error when neither source can be had.
Result<std::unique_ptr<AudioCapture>> start_audio_capture(AudioReceiver&);

} // namespace vembra::platform
