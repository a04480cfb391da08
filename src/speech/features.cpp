#include "speech/features.h"

#include "platform/audio_capture.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <kiss_fftr.h>
#include <memory>
#include <numbers>

namespace vembra::speech {

using platform::Samples;

namespace {
constexpr double RATE = 16'000;
constexpr size_t HOP = 160;
constexpr size_t WINDOW = 400;

// A triangle over some of the spectrum's lines.
struct Band {
    size_t first = 0;
    std::vector<float> weights;
};

// A scale on which equal steps sound alike.
struct Scale {
    double (*of_hertz)(double);
    double (*to_hertz)(double);
};
constexpr Scale SLANEY = {
    [](double hertz) { return hertz < 1000 ? hertz * 3 / 200 : 15 + 27 * std::log(hertz / 1000) / std::log(6.4); },
    [](double mel) { return mel < 15 ? mel * 200 / 3 : 1000 * std::pow(6.4, (mel - 15) / 27); },
};
constexpr Scale KALDI = {
    [](double hertz) { return 1127 * std::log1p(hertz / 700); },
    [](double mel) { return 700 * std::expm1(mel / 1127); },
};

struct FrontEnd {
    size_t transform; // samples
    std::vector<float> window; // as long as a frame
    std::vector<Band> bands;
};

std::vector<Band> make_bands(size_t count, size_t transform, double lowest, Scale scale, bool is_straight_on_scale)
{
    double const low = scale.of_hertz(lowest);
    double const step = (scale.of_hertz(RATE / 2) - low) / double(count + 1);
    std::vector<Band> bands(count);
    for (size_t i = 0; i < count; ++i) {
        // The triangles' sides are straight either over the frequency or over the scale.
        auto const place = [&](double mel) { return is_straight_on_scale ? mel : scale.to_hertz(mel); };
        double const left = place(low + double(i) * step);
        double const top = place(low + double(i + 1) * step);
        double const right = place(low + double(i + 2) * step);
        double const height = is_straight_on_scale ? 1 : 2 / (right - left); // an area of 1
        for (size_t line = 0; line < transform / 2 + (is_straight_on_scale ? 0 : 1); ++line) {
            double const hertz = double(line) * RATE / double(transform);
            double const at = is_straight_on_scale ? scale.of_hertz(hertz) : hertz;
            double const weight = std::min((at - left) / (top - left), (right - at) / (right - top)) * height;
            if (weight <= 0)
                continue;
            if (bands[i].weights.empty())
                bands[i].first = line;
            bands[i].weights.push_back(float(weight));
        }
    }
    return bands;
}

// a - b cos, over `span` steps, in the middle of a frame.
std::vector<float> make_window(double a, double b, size_t span, size_t frame = WINDOW)
{
    std::vector<float> window(frame);
    for (size_t i = 0; i < WINDOW; ++i)
        window[(frame - WINDOW) / 2 + i] = float(a - b * std::cos(2 * std::numbers::pi * double(i) / double(span)));
    return window;
}

// The energy of each band, frame by frame.
std::vector<float> energies(FrontEnd const& front_end, std::span<float const> samples, size_t frames,
    std::function<void(std::span<float>)> const& prepare = {})
{
    struct Release {
        void operator()(kiss_fftr_state* plan) const { kiss_fftr_free(plan); }
    };
    std::unique_ptr<kiss_fftr_state, Release> const plan(
        kiss_fftr_alloc(int(front_end.transform), 0, nullptr, nullptr));
    Samples frame(front_end.transform);
    std::vector<kiss_fft_cpx> lines(front_end.transform / 2 + 1);
    std::vector<float> power(lines.size());
    std::vector<float> result(frames * front_end.bands.size());
    for (size_t t = 0; t < frames; ++t) {
        auto const sound = samples.subspan(t * HOP, front_end.window.size());
        if (std::ranges::all_of(sound, [](float sample) { return sample == 0; }))
            continue;
        std::ranges::copy(sound, frame.begin());
        if (prepare)
            prepare(std::span(frame).first(sound.size()));
        std::ranges::transform(front_end.window, frame, frame.begin(), std::multiplies());
        kiss_fftr(plan.get(), frame.data(), lines.data());
        std::ranges::transform(
            lines, power.begin(), [](kiss_fft_cpx line) { return line.r * line.r + line.i * line.i; });
        for (size_t band = 0; band < front_end.bands.size(); ++band) {
            auto const& [first, weights] = front_end.bands[band];
            float sum = 0;
            for (size_t i = 0; i < weights.size(); ++i)
                sum += weights[i] * power[first + i];
            result[t * front_end.bands.size() + band] = sum;
        }
    }
    return result;
}

// From frame by frame to band by band.
Features turned(std::vector<float> const& values, size_t bands)
{
    Features features {bands, values.size() / bands, std::vector<float>(values.size())};
    for (size_t t = 0; t < features.frames; ++t)
        for (size_t band = 0; band < bands; ++band)
            features.values[band * features.frames + t] = values[t * bands + band];
    return features;
}
} // namespace

Features whisper_features(std::span<float const> samples)
{
    constexpr size_t FRAMES = 3'000;
    constexpr size_t EDGE = WINDOW / 2;
    static FrontEnd const front_end = {400, make_window(0.5, 0.5, WINDOW), make_bands(80, 400, 0, SLANEY, false)};
    Samples sound(EDGE + FRAMES * HOP + EDGE);
    std::ranges::copy(samples.first(std::min(samples.size(), FRAMES * HOP)), sound.begin() + EDGE);
    for (size_t i = 1; i <= EDGE; ++i) { // both ends are mirrored
        sound[EDGE - i] = sound[EDGE + i];
        sound[EDGE + FRAMES * HOP - 1 + i] = sound[EDGE + FRAMES * HOP - 1 - i];
    }
    std::vector<float> values = energies(front_end, sound, FRAMES);
    for (float& value : values)
        value = std::log10(std::max(value, 1e-10F));
    float const lowest = std::ranges::max(values) - 8;
    for (float& value : values)
        value = (std::max(value, lowest) + 4) / 4;
    return turned(values, front_end.bands.size());
}

Features parakeet_features(std::span<float const> samples)
{
    constexpr size_t FRAME = 512;
    static FrontEnd const front_end = {
        FRAME, make_window(0.5, 0.5, WINDOW - 1, FRAME), make_bands(128, FRAME, 0, SLANEY, false)};
    Samples sound(FRAME / 2 + samples.size() + FRAME / 2);
    for (size_t i = 0; i < samples.size(); ++i)
        sound[FRAME / 2 + i] = samples[i] - (i > 0 ? 0.97F * samples[i - 1] : 0);
    Features features = turned(energies(front_end, sound, samples.size() / HOP + 1), front_end.bands.size());

    // Each band is measured by itself. The last frame reaches beyond the sound and doesn't count.
    size_t const counted = features.frames - 1;
    for (size_t band = 0; band < features.bands; ++band) {
        std::span<float> const row = std::span(features.values).subspan(band * features.frames, features.frames);
        double sum = 0;
        for (float& value : row.first(counted)) {
            value = std::log(value + 0x1p-24F);
            sum += value;
        }
        double const mean = sum / double(std::max<size_t>(1, counted));
        double squares = 0;
        for (float const value : row.first(counted))
            squares += (value - mean) * (value - mean);
        double const deviation = std::sqrt(squares / double(std::max<size_t>(2, counted) - 1));
        for (float& value : row.first(counted))
            value = float((value - mean) / (deviation + 1e-5));
        row.back() = 0;
    }
    return features;
}

Features speaker_features(std::span<float const> samples)
{
    static FrontEnd const front_end = {512, make_window(0.54, 0.46, WINDOW - 1), make_bands(80, 512, 20, KALDI, true)};
    Features features {front_end.bands.size(), samples.size() < WINDOW ? 0 : (samples.size() - WINDOW) / HOP + 1, {}};
    features.values = energies(front_end, samples, features.frames, [](std::span<float> frame) {
        double sum = 0;
        for (float const sample : frame)
            sum += sample;
        float const mean = float(sum / double(frame.size()));
        for (float& sample : frame)
            sample = (sample - mean) * 32768;
        for (size_t i = frame.size() - 1; i > 0; --i)
            frame[i] -= 0.97F * frame[i - 1];
        frame[0] -= 0.97F * frame[0];
    });
    for (float& value : features.values)
        value = std::log(std::max(value, 1.1920929e-07F));
    for (size_t band = 0; band < features.bands; ++band) {
        double sum = 0;
        for (size_t t = 0; t < features.frames; ++t)
            sum += features.values[t * features.bands + band];
        for (size_t t = 0; t < features.frames; ++t)
            features.values[t * features.bands + band] -= float(sum / double(features.frames));
    }
    return features;
}

} // namespace vembra::speech
