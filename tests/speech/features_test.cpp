#include "speech/features.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

using namespace vembra::speech;

// What the makers' own programs give for one second of a steady and a rising tone.
TEST(Features, are_those_that_each_model_has_learnt_from)
{
    std::vector<float> sound(16'000);
    for (size_t i = 0; i < sound.size(); ++i) {
        double const at = 2 * std::numbers::pi * double(i) / 16'000;
        sound[i] = float(0.4 * std::sin(at * 440) + 0.2 * std::sin(at * (300 + double(i) / 20)));
    }
    struct Value {
        size_t band;
        size_t frame;
        float value;
    };
    struct Case {
        char const* model;
        Features features;
        bool is_band_by_band;
        size_t bands;
        size_t frames;
        std::vector<Value> values;
    };
    for (Case const& model : {
             Case {"Whisper", whisper_features(sound), true, 80, 3'000,
                 {{0, 0, 1.05487F}, {7, 1, 1.19449F}, {20, 50, -0.33140F}, {41, 97, 1.06609F}, {79, 2999, -0.53147F}}},
             Case {"Parakeet", parakeet_features(sound), true, 128, 101,
                 {{0, 0, 7.22488F}, {7, 1, 3.49277F}, {20, 50, -0.31631F}, {41, 97, -0.72530F}, {79, 100, 0}}},
             Case {"speaker", speaker_features(sound), false, 80, 98,
                 {{0, 0, -0.99773F}, {7, 1, 0.69372F}, {20, 50, -1.95148F}, {41, 97, 11.35245F}, {79, 97, 0.32031F}}},
         }) {
        SCOPED_TRACE(model.model);
        ASSERT_EQ(model.features.bands, model.bands);
        ASSERT_EQ(model.features.frames, model.frames);
        for (auto const& [band, frame, value] : model.values) {
            size_t const at = model.is_band_by_band ? band * model.frames + frame : frame * model.bands + band;
            EXPECT_NEAR(model.features.values[at], value, 1e-3) << "band " << band << ", frame " << frame;
        }
    }
}
