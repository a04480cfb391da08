#include "vector/cross_encoder.h"

#include "base/log.h"
#include "vector/onnx_model.h"
#include "vector/tokenizer.h"

#include <algorithm>
#include <cmath>

namespace vembra::vector {

static constexpr size_t MOST_TOKENS = 256;
static constexpr size_t BATCH = 4;
static constexpr int64_t IDLE_MS = 180 * SECOND_MS;

std::span<RerankerModel const> reranker_models()
{
    static RerankerModel const MODELS[] = {
        {{"ms-marco-MiniLM-L-6-v2", "Xenova/ms-marco-MiniLM-L-6-v2", "onnx/model_quantized.onnx"},
            "MS-MARCO MiniLM-L6-v2 Cross-Encoder (INT8)",
            "Ultra-fast ~23 MB quantized ONNX cross-encoder for high-precision RAG passage reranking.", 23'400'000},
        {{"bge-reranker-base", "Xenova/bge-reranker-base", "onnx/model_quantized.onnx"},
            "BAAI BGE-Reranker-Base (INT8)",
            "Multilingual 280 MB quantized cross-encoder for deep semantic & technical document reranking.",
            280'000'000},
    };
    return MODELS;
}

struct CrossEncoder::Loaded {
    Tokenizer tokenizer;
    OnnxModel network;
};

CrossEncoder::CrossEncoder(std::filesystem::path models_folder, Clock& clock)
    : m_models_folder(std::move(models_folder))
    , m_clock(clock)
{
}
CrossEncoder::~CrossEncoder() = default;

bool CrossEncoder::is_available() const
{
    return std::ranges::any_of(
        reranker_models(), [&](RerankerModel const& model) { return is_installed(m_models_folder / model.hub.name); });
}

Result<std::unique_ptr<CrossEncoder::Loaded>> CrossEncoder::load() const
{
    for (RerankerModel const& model : reranker_models()) {
        std::filesystem::path const folder = m_models_folder / model.hub.name;
        if (!is_installed(folder))
            continue;
        Tokenizer tokenizer = TRY(Tokenizer::load(folder / "tokenizer.json", MOST_TOKENS));
        OnnxModel network = TRY(OnnxModel::load(network_file(folder), model_threads()));
        return std::make_unique<Loaded>(std::move(tokenizer), std::move(network));
    }
    return fail(ErrorCode::NotFound, "No reranking model is installed");
}

Result<std::vector<float>> CrossEncoder::score(std::string_view question, std::span<std::string_view const> passages)
{
    std::scoped_lock const lock(m_mutex);
    if (!m_loaded)
        m_loaded = TRY(load());
    std::vector<float> scores;
    for (size_t at = 0; at < passages.size(); at += BATCH) {
        auto const batch = passages.subspan(at, std::min(BATCH, passages.size() - at));
        OnnxModel::Output const output = TRY(m_loaded->network.run(m_loaded->tokenizer.encode_pairs(question, batch)));
        if (output.shape.empty() || output.shape[0] != int64_t(batch.size()) || output.values.size() < batch.size())
            return fail(ErrorCode::Failed, "The reranking model gives no score for each passage");
        size_t const width = output.values.size() / batch.size();
        for (size_t i = 0; i < batch.size(); ++i)
            scores.push_back(1 / (1 + std::exp(-output.values[i * width])));
    }
    m_last_used_ms = m_clock.now_ms();
    return scores;
}

void CrossEncoder::evict_if_idle()
{
    std::unique_lock const lock(m_mutex, std::try_to_lock);
    if (!lock || !m_loaded || m_clock.now_ms() - m_last_used_ms < IDLE_MS)
        return;
    m_loaded.reset();
    log::debug("vembra_core::rag", "Evicted idle ONNX cross-encoder reranker session to reclaim memory");
}

} // namespace vembra::vector
