#include "speech/features.h"
#include "speech/model_files.h"
#include "speech/recognisers.h"
#include "speech/token_words.h"
#include "vector/onnx_model.h"

#include <algorithm>

namespace vembra::speech {

using vector::OnnxModel;
using vector::OnnxTensor;

namespace {
constexpr size_t STATE = 2 * 640;
constexpr int MOST_ON_A_FRAME = 10;

// Its second graph says one token and how far to go on, again and again.
class Parakeet final : public Recogniser {
public:
    Parakeet(OnnxModel encoder, OnnxModel decoder, TokenWords words)
        : m_encoder(std::move(encoder))
        , m_decoder(std::move(decoder))
        , m_words(std::move(words))
    {
    }

    Result<std::string> transcribe(std::span<float const> samples) override
    {
        Features const features = parakeet_features(samples);
        int64_t const length = int64_t(features.frames) - 1;
        if (length < 1)
            return std::string();
        auto const sound =
            OnnxTensor::over<float>(features.values, {1, int64_t(features.bands), int64_t(features.frames)});
        auto const sound_length = OnnxTensor::over<int64_t>({&length, 1}, {1});
        OnnxModel::Input const inputs[] = {{"audio_signal", &sound}, {"length", &sound_length}};
        auto const encoded = TRY(m_encoder.run(inputs, {"outputs", "encoded_lengths"}));
        auto const shape = encoded[0].shape();
        auto const frames = encoded[0].numbers<float>();
        auto const count = encoded[1].numbers<int64_t>();
        if (shape.size() != 3 || frames.empty() || count.empty())
            return fail(ErrorCode::Failed, "the encoder's answer has another form");

        auto const blank = int32_t(m_words.size() - 1);
        size_t const width = size_t(shape[1]);
        size_t const stride = size_t(shape[2]);
        std::vector<int64_t> said;
        std::vector<float> frame(width);
        Step step {blank, std::vector<float>(STATE), std::vector<float>(STATE)};
        size_t const end = std::min(stride, size_t(std::max<int64_t>(0, count[0])));
        int on_this_frame = 0;
        for (size_t t = 0; t < end;) {
            for (size_t i = 0; i < width; ++i)
                frame[i] = frames[i * stride + t];
            Step next;
            size_t skipped = TRY(go_on(frame, step, next));
            if (next.token == blank) { // a pause changes nothing
                skipped = std::max<size_t>(skipped, 1);
            } else {
                said.push_back(next.token);
                step = std::move(next);
                if (skipped == 0 && ++on_this_frame >= MOST_ON_A_FRAME)
                    skipped = 1;
            }
            t += skipped;
            if (skipped > 0)
                on_this_frame = 0;
        }
        return m_words.text(said);
    }

private:
    struct Step {
        int32_t token = 0;
        std::vector<float> first_state;
        std::vector<float> second_state;
    };

    // Gives how many frames to skip.
    Result<size_t> go_on(std::vector<float> const& frame, Step const& last, Step& next)
    {
        int32_t const one = 1;
        std::vector<int64_t> const state_shape = {2, 1, STATE / 2};
        auto const sound = OnnxTensor::over<float>(frame, {1, int64_t(frame.size()), 1});
        auto const target = OnnxTensor::over<int32_t>({&last.token, 1}, {1, 1});
        auto const target_length = OnnxTensor::over<int32_t>({&one, 1}, {1});
        auto const first = OnnxTensor::over<float>(last.first_state, state_shape);
        auto const second = OnnxTensor::over<float>(last.second_state, state_shape);
        OnnxModel::Input const inputs[] = {{"encoder_outputs", &sound}, {"targets", &target},
            {"target_length", &target_length}, {"input_states_1", &first}, {"input_states_2", &second}};
        auto const results = TRY(m_decoder.run(inputs, {"outputs", "output_states_1", "output_states_2"}));
        auto const scores = results[0].numbers<float>();
        auto const take = [](OnnxTensor const& tensor) {
            auto const numbers = tensor.numbers<float>();
            return std::vector(numbers.begin(), numbers.end());
        };
        next.first_state = take(results[1]);
        next.second_state = take(results[2]);
        if (scores.size() <= m_words.size() || next.first_state.size() != STATE || next.second_state.size() != STATE)
            return fail(ErrorCode::Failed, "the decoder and the list of its tokens don't fit");
        next.token = int32_t(greatest(scores.first(m_words.size())));
        return greatest(scores.subspan(m_words.size()));
    }

    OnnxModel m_encoder;
    OnnxModel m_decoder;
    TokenWords m_words;
};
} // namespace

Result<std::unique_ptr<Recogniser>> load_parakeet(SpeechModels const& models)
{
    int const threads = vector::model_threads();
    auto encoder = TRY(OnnxModel::load(TRY(models.verified(PARAKEET_ENCODER)), threads, OnnxModel::Graph::Branching));
    auto decoder = TRY(OnnxModel::load(TRY(models.verified(PARAKEET_DECODER)), threads, OnnxModel::Graph::Branching));
    auto words = TRY(TokenWords::load_list(models.folder() / PARAKEET_WORDS));
    if (words.size() == 0)
        return fail(ErrorCode::Unreadable, "the list of Parakeet's tokens is empty");
    return std::make_unique<Parakeet>(std::move(encoder), std::move(decoder), std::move(words));
}

} // namespace vembra::speech
