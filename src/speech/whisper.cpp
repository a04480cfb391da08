#include "platform/audio_capture.h"
#include "speech/features.h"
#include "speech/model_files.h"
#include "speech/recognisers.h"
#include "speech/token_words.h"
#include "vector/onnx_model.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vembra::speech {

using vector::OnnxModel;
using vector::OnnxTensor;

namespace {
constexpr int64_t BLANK = 220;
constexpr int64_t END = 50257; // what follows are marks, no words
constexpr int64_t START = 50258;
constexpr int64_t ENGLISH = 50259;
constexpr int64_t LAST_LANGUAGE = 50357;
constexpr int64_t TRANSCRIBE = 50359;
constexpr int64_t NO_TIMES = 50363;
constexpr size_t MOST_TOKENS = 224;
constexpr size_t TELLING = 3 * platform::SAMPLES_PER_SECOND; // shorter pieces say little about their language

// Brackets and signs for noises, which nobody says.
constexpr int64_t UNSAID[] = {1, 2, 7, 8, 9, 10, 14, 25, 26, 27, 28, 29, 31, 58, 59, 60, 61, 62, 63, 90, 91, 92, 93,
    359, 503, 522, 542, 873, 893, 902, 918, 922, 931, 1350, 1853, 1982, 2460, 2627, 3246, 3253, 3268, 3536, 3846, 3961,
    4183, 4667, 6585, 6647, 7273, 9061, 9383, 10428, 10929, 11938, 12033, 12331, 12562, 13793, 14157, 14635, 15265,
    15618, 16553, 16604, 18362, 18956, 20075, 21675, 22520, 26130, 26161, 26435, 28279, 29464, 31650, 32302, 32470,
    36865, 42863, 47425, 49870, 50254};

class Whisper final : public Recogniser {
public:
    Whisper(OnnxModel encoder, OnnxModel decoder, TokenWords words)
        : m_encoder(std::move(encoder))
        , m_decoder(std::move(decoder))
        , m_words(std::move(words))
    {
    }

    Result<std::string> transcribe(std::span<float const> samples) override
    {
        if (samples.empty())
            return std::string();
        Features const features = whisper_features(samples);
        auto const sound =
            OnnxTensor::over<float>(features.values, {1, int64_t(features.bands), int64_t(features.frames)});
        OnnxModel::Input const input {"input_features", &sound};
        auto const heard = TRY(m_encoder.run({&input, 1}, {"last_hidden_state"}));

        if (m_language == 0 || samples.size() >= TELLING) {
            auto const scores = TRY(next_scores({START}, heard[0]));
            m_language = ENGLISH
                + int64_t(greatest(std::span(scores).subspan(size_t(ENGLISH), size_t(LAST_LANGUAGE - ENGLISH + 1))));
        }
        std::vector<int64_t> tokens = {START, m_language, TRANSCRIBE, NO_TIMES};
        size_t const prompt = tokens.size();
        while (tokens.size() < prompt + MOST_TOKENS) {
            std::vector<float> scores = TRY(next_scores(tokens, heard[0]));
            constexpr float NEVER = -std::numeric_limits<float>::infinity();
            for (int64_t const token : UNSAID)
                scores[size_t(token)] = NEVER;
            if (tokens.size() == prompt)
                scores[BLANK] = scores[END] = NEVER;
            auto const next = int64_t(greatest(std::span(scores).first(size_t(END) + 1)));
            if (next == END)
                break;
            tokens.push_back(next);
        }
        return m_words.text(std::span(tokens).subspan(prompt));
    }

private:
    // How likely each token comes next.
    Result<std::vector<float>> next_scores(std::vector<int64_t> const& tokens, OnnxTensor const& heard)
    {
        auto const said = OnnxTensor::over<int64_t>(tokens, {1, int64_t(tokens.size())});
        OnnxModel::Input const inputs[] = {{"input_ids", &said}, {"encoder_hidden_states", &heard}};
        auto const results = TRY(m_decoder.run(inputs, {"logits"}));
        auto const scores = results[0].numbers<float>();
        size_t const width = scores.size() / tokens.size();
        if (width <= size_t(LAST_LANGUAGE))
            return fail(ErrorCode::Failed, "the decoder knows fewer tokens than it should");
        return std::vector(scores.end() - ptrdiff_t(width), scores.end());
    }

    OnnxModel m_encoder;
    OnnxModel m_decoder;
    TokenWords m_words;
    int64_t m_language = 0;
};
} // namespace

Result<std::unique_ptr<Recogniser>> load_whisper(SpeechModels const& models)
{
    int const threads = vector::model_threads();
    auto encoder = TRY(OnnxModel::load(TRY(models.verified(WHISPER_ENCODER)), threads, OnnxModel::Graph::Branching));
    auto decoder = TRY(OnnxModel::load(TRY(models.verified(WHISPER_DECODER)), threads, OnnxModel::Graph::Branching));
    auto words = TRY(TokenWords::load_json(models.folder() / WHISPER_WORDS, TokenWords::Spelling::ByteLetters));
    return std::make_unique<Whisper>(std::move(encoder), std::move(decoder), std::move(words));
}

} // namespace vembra::speech
