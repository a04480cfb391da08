#include "platform/audio_capture.h"
#include "speech/model_files.h"
#include "speech/recognisers.h"
#include "speech/token_words.h"
#include "vector/onnx_model.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace vembra::speech {

using vector::OnnxModel;
using vector::OnnxTensor;

namespace {
constexpr int64_t START = 1;
constexpr int64_t END = 2;
constexpr size_t LEAST_SAMPLES = 1'600; // 0.1 s
constexpr size_t MOST_TOKENS = 193;
constexpr double TOKENS_PER_SECOND = 6; // with more it repeats itself
constexpr std::string_view PAST = "past_key_values.";

class Moonshine final : public Recogniser {
public:
    Moonshine(OnnxModel encoder, OnnxModel decoder, TokenWords words)
        : m_encoder(std::move(encoder))
        , m_decoder(std::move(decoder))
        , m_words(std::move(words))
    {
    }

    Result<void> look_at_caches()
    {
        TRY(m_encoder.input_shape("input_values"));
        for (std::string const& name : m_decoder.inputs()) {
            if (!name.starts_with(PAST))
                continue;
            std::vector<int64_t> shape = TRY(m_decoder.input_shape(name));
            if (shape.size() != 4)
                return fail(ErrorCode::Invalid, "the decoder's caches have another form");
            shape[0] = 1;
            shape[2] = 0;
            m_caches.push_back({name, "present." + name.substr(PAST.size()), std::move(shape)});
        }
        return {};
    }

    Result<std::string> transcribe(std::span<float const> samples) override
    {
        if (samples.size() < LEAST_SAMPLES)
            return std::string();
        auto const sound = OnnxTensor::over<float>(samples, {1, int64_t(samples.size())});
        OnnxModel::Input const input {"input_values", &sound};
        auto const heard = TRY(m_encoder.run({&input, 1}, {"last_hidden_state"}));

        double const seconds = double(samples.size()) / platform::SAMPLES_PER_SECOND;
        size_t const most = std::min(MOST_TOKENS, size_t(std::ceil(seconds * TOKENS_PER_SECOND)));
        std::vector<int64_t> said;
        std::vector<OnnxTensor> past;
        for (int64_t last = START; said.size() < most; said.push_back(last)) {
            last = TRY(next_token(last, heard[0], past));
            if (last == END)
                break;
        }
        return m_words.text(said);
    }

private:
    struct Cache {
        std::string input;
        std::string output;
        std::vector<int64_t> empty_shape;
        bool is_of_encoder() const { return input.find(".encoder.") != input.npos; }
    };

    // The caches hold what the tokens before and the sound mean, so that only the newest token is read.
    Result<int64_t> next_token(int64_t last, OnnxTensor const& heard, std::vector<OnnxTensor>& past)
    {
        bool const is_first = past.empty();
        bool const has_past = !is_first;
        if (is_first) {
            for (Cache const& cache : m_caches)
                past.push_back(OnnxTensor::over<float>({}, cache.empty_shape));
        }
        auto const token = OnnxTensor::over<int64_t>({&last, 1}, {1, 1});
        auto const branch = OnnxTensor::over<bool>({&has_past, 1}, {1});
        std::vector<OnnxModel::Input> inputs = {
            {"input_ids", &token}, {"encoder_hidden_states", &heard}, {"use_cache_branch", &branch}};
        std::vector<char const*> outputs = {"logits"};
        for (size_t i = 0; i < m_caches.size(); ++i) {
            inputs.push_back({m_caches[i].input, &past[i]});
            outputs.push_back(m_caches[i].output.c_str());
        }
        auto results = TRY(m_decoder.run(inputs, outputs));
        // What the sound means is told once; later it comes back empty.
        for (size_t i = 0; i < m_caches.size(); ++i) {
            if (is_first || !m_caches[i].is_of_encoder())
                past[i] = std::move(results[i + 1]);
        }
        auto const scores = results[0].numbers<float>();
        if (scores.empty())
            return END;
        return int64_t(greatest(scores));
    }

    OnnxModel m_encoder;
    OnnxModel m_decoder;
    TokenWords m_words;
    std::vector<Cache> m_caches;
};
} // namespace

Result<std::unique_ptr<Recogniser>> load_moonshine(SpeechModels const& models)
{
    int const threads = vector::model_threads();
    auto encoder = TRY(OnnxModel::load(TRY(models.verified(MOONSHINE_ENCODER)), threads, OnnxModel::Graph::Branching));
    auto decoder = TRY(OnnxModel::load(TRY(models.verified(MOONSHINE_DECODER)), threads, OnnxModel::Graph::Branching));
    auto words = TRY(TokenWords::load_json(models.folder() / MOONSHINE_WORDS, TokenWords::Spelling::Pieces));
    auto moonshine = std::make_unique<Moonshine>(std::move(encoder), std::move(decoder), std::move(words));
    TRY(moonshine->look_at_caches());
    return moonshine;
}

} // namespace vembra::speech
