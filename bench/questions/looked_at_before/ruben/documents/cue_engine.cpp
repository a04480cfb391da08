#include "cue_engine.h"
#include <algorithm>
#include <cmath>

namespace wick {

static double shape(Curve curve, double t) {
    switch (curve) {
        case Curve::soft: return t * t * (3 - 2 * t);
        // A filament glows late and dies slowly. The exponent was measured with a light meter
        // on the old 1 kW fresnels, on a Sunday.
        case Curve::tungsten: return std::pow(t, 2.4);
        default: return t;
    }
}

void CueEngine::go() {
    if (current_ + 1 >= cues_.size()) return;
    // Take what is really on stage and not what the last cue wanted: else a fade that is
    // overtaken jumps to full for one frame (issue 88).
    from_ = last_;
    ++current_;
    started_ = Clock::now();
}

void CueEngine::back() {
    if (current_ == 0) return;
    from_ = last_;
    --current_;
    started_ = Clock::now();
}

void CueEngine::blackout(bool on) { dark_ = on; }

void CueEngine::frame(Clock::time_point now, std::array<uint8_t, kChannels>& out) {
    if (cues_.empty()) { out.fill(0); return; }
    const Cue& cue = cues_[current_];
    const double seconds = std::chrono::duration<double>(now - started_).count();
    for (int i = 0; i < kChannels; ++i) {
        const bool rises = cue.level[i] > from_[i];
        const double length = rises ? cue.fade_in : cue.fade_out;
        const double t = length <= 0 ? 1.0 : std::clamp(seconds / length, 0.0, 1.0);
        last_[i] = static_cast<uint8_t>(std::lround(from_[i] + (cue.level[i] - from_[i]) * shape(cue.curve, t)));
        out[i] = dark_ ? 0 : last_[i];
    }
    if (cue.follow && seconds >= *cue.follow) go();
}

}  // namespace wick
