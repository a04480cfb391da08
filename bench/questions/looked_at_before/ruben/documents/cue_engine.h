// Wick: the cue engine. Decides which value every channel has at every moment.
#pragma once
#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace wick {

using Clock = std::chrono::steady_clock;
constexpr int kChannels = 8 * 512;
constexpr int kFramesPerSecond = 40;  // 44 is the most that DMX can do; 40 leaves the laptop some air

enum class Curve { linear, soft, tungsten };

struct Cue {
    int number = 0;
    std::string label;
    double fade_in = 3.0;    // seconds
    double fade_out = 3.0;
    std::optional<double> follow;  // start the next cue after so many seconds
    Curve curve = Curve::linear;
    std::array<uint8_t, kChannels> level{};
};

class CueEngine {
public:
    void go();
    void back();
    void blackout(bool on);
    void frame(Clock::time_point now, std::array<uint8_t, kChannels>& out);

private:
    std::vector<Cue> cues_;
    size_t current_ = 0;
    Clock::time_point started_;
    std::array<uint8_t, kChannels> from_{};  // what was on stage when GO was pressed
    std::array<uint8_t, kChannels> last_{};
    bool dark_ = false;
};

}  // namespace wick
