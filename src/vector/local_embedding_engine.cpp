#include "vector/local_embedding_engine.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/data_folders.h"
#include "platform/environment.h"
#include "vector/onnx_model.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <future>

namespace vembra::vector {

constexpr std::string_view LOG_TARGET = "vembra_core::vector";

EmbeddingOptions EmbeddingOptions::from_environment()
{
    struct Word {
        std::string_view word;
        EmbeddingModelId model;
    };
    static constexpr std::array<Word, 7> WORDS = {{
        {"nomic", EmbeddingModelId::NomicEmbedTextV15Q},
        {"nomic-embed-text-v1.5", EmbeddingModelId::NomicEmbedTextV15Q},
        {"nomic-embed-text-v1.5-q", EmbeddingModelId::NomicEmbedTextV15Q},
        {"bge", EmbeddingModelId::BgeSmallEnV15Q},
        {"bge-small", EmbeddingModelId::BgeSmallEnV15Q},
        {"bge-small-en-v1.5", EmbeddingModelId::BgeSmallEnV15Q},
        {"bge-small-en-v1.5-q", EmbeddingModelId::BgeSmallEnV15Q},
    }};
    static constexpr std::array<size_t, 5> KNOWN_DIMS = {128, 256, 384, 512, 768};

    EmbeddingOptions options {.models_folder = platform::models_folder()};
    std::string const word = text::ascii_lower(platform::environment("VEMBRA_EMBED_MODEL"));
    if (auto const known = std::ranges::find(WORDS, word, &Word::word); known != WORDS.end())
        options.preferred = known->model;
    if (auto const dims = text::number<size_t>(platform::environment("VEMBRA_EMBED_DIMS"));
        dims && is_one_of(*dims, KNOWN_DIMS))
        options.dims = *dims;
    if (auto const most_tokens = text::number<size_t>(platform::environment("VEMBRA_EMBED_MAX_LEN")))
        options.most_tokens = std::clamp<size_t>(*most_tokens, 512, 8192);
    return options;
}

static bool is_offline()
{
    return is_one_of(text::ascii_lower(platform::environment("HF_HUB_OFFLINE")), {"1", "true", "yes"});
}

struct LocalEmbeddingEngine::Loaded {
    EmbeddingModel const& model;
    OnnxModel network;
    Tokenizer tokenizer;
};

LocalEmbeddingEngine::LocalEmbeddingEngine(
    EmbeddingOptions options, std::shared_ptr<net::HttpClient> client, net::Endpoints const& endpoints, Clock& clock)
    : m_options(std::move(options))
    , m_clock(clock)
    , m_downloads(std::move(client), endpoints.model_hub, m_options.models_folder)
    , m_active_model(m_options.preferred)
{
}
LocalEmbeddingEngine::~LocalEmbeddingEngine() = default;

std::string LocalEmbeddingEngine::model_name() const
{
    return std::string(model_of(m_active_model).name);
}

Result<std::vector<Int8Embedding>> LocalEmbeddingEngine::embed(std::vector<std::string_view> const& texts)
{
    constexpr size_t GROUP = 16;
    std::vector<Int8Embedding> result;
    if (texts.empty())
        return result;
    // In turn: a long document, which asks again and again, would otherwise keep a question waiting.
    std::unique_lock next(m_next);
    std::lock_guard const lock(m_mutex);
    next.unlock();
    if (!m_loaded) {
        m_loaded = TRY(load());
        m_is_loaded = true;
    }
    int64_t const start_ns = m_clock.monotonic_ns();
    for (size_t at = 0; at < texts.size(); at += GROUP)
        TRY(embed_group(*m_loaded, std::span(texts).subspan(at, std::min(GROUP, texts.size() - at)), result));
    int64_t const elapsed_us = (m_clock.monotonic_ns() - start_ns) / 1000;
    m_last_latency_us = std::max<int64_t>(1, elapsed_us / int64_t(texts.size()));
    m_last_used_ms = m_clock.now_ms();
    return result;
}

// A model's output for one text: already one vector, or one for each token.
static std::vector<float> pool(OnnxModel::Output const& output, TokenBatch const& batch, size_t text, Pooling pooling)
{
    auto const dimension = size_t(output.shape.back());
    size_t const tokens = output.shape.size() == 3 ? size_t(output.shape[1]) : 1;
    float const* const first = &output.values[text * tokens * dimension];
    std::vector<float> sum(first, first + dimension);
    if (pooling == Pooling::FirstToken)
        return sum;
    for (size_t token = 1; token < tokens; ++token) {
        for (size_t i = 0; batch.attention_mask[text * batch.length + token] && i < dimension; ++i)
            sum[i] += first[token * dimension + i];
    }
    return sum; // not divided by the count: only the direction is kept
}

Result<void> LocalEmbeddingEngine::embed_group(
    Loaded& loaded, std::span<std::string_view const> texts, std::vector<Int8Embedding>& result)
{
    constexpr size_t MOST_BYTES = 1024;
    std::vector<std::string_view> cut;
    for (std::string_view text : texts)
        cut.push_back(text.substr(0, text::char_boundary(text, std::min(MOST_BYTES, text.size()))));
    TokenBatch const batch = loaded.tokenizer.encode(cut);
    Result<OnnxModel::Output> const output = loaded.network.run(batch);
    if (!output)
        return fail(output.error().prefixed("ONNX Runtime ONNX inference error: "));
    std::vector<int64_t> const& shape = output->shape;
    if ((shape.size() != 2 && shape.size() != 3) || shape[0] != int64_t(texts.size()) || shape.back() <= 0
        || (shape.size() == 3 && shape[1] != int64_t(batch.length)))
        return fail(ErrorCode::Failed, "Cannot quantize an empty Matryoshka embedding");

    for (size_t text = 0; text < texts.size(); ++text) {
        std::vector<float> const vector = pool(*output, batch, text, loaded.model.pooling);
        if (vector.size() < m_options.dims)
            return fail(ErrorCode::Failed,
                fmt::format("Embedding dimension mismatch: expected at least {} dimensions, got {}", m_options.dims,
                    vector.size()));
        result.push_back(TRY(quantize_int8(std::span(vector).first(m_options.dims))));
    }
    return {};
}

Result<std::unique_ptr<LocalEmbeddingEngine::Loaded>> LocalEmbeddingEngine::load()
{
    std::vector<EmbeddingModelId> candidates;
    EmbeddingModelId const preferred = m_active_model;
    for (EmbeddingModelId id : {preferred, EmbeddingModelId::NomicEmbedTextV15Q, EmbeddingModelId::AllMiniLmL6V2,
             EmbeddingModelId::BgeSmallEnV15Q}) {
        if (!is_one_of(id, candidates) && model_of(id).dimension >= m_options.dims)
            candidates.push_back(id);
    }
    if (candidates.empty())
        return fail(
            ErrorCode::Invalid, fmt::format("No embedding model satisfies requested dimension {}", m_options.dims));
    if (is_offline()
        && std::ranges::none_of(candidates, [this](EmbeddingModelId id) { return is_installed(folder_of(id)); }))
        return fail(ErrorCode::NotFound,
            fmt::format(
                "HF_HUB_OFFLINE is enabled and no cached ONNX model exists in '{}'", m_options.models_folder.string()));

    std::optional<Error> first_error;
    for (EmbeddingModelId id : candidates) {
        // A hub that can't be reached would give another model later, just when it could give the wanted one again.
        if (first_error && first_error->code == ErrorCode::Network && !is_installed(folder_of(id)))
            continue;
        EmbeddingModel const& model = model_of(id);
        Result<std::unique_ptr<Loaded>> loaded = load(model);
        if (loaded) {
            if (id != preferred)
                log::warn(LOG_TARGET,
                    "Preferred embedding model unavailable; using fallback ONNX model preferred={} fallback={} "
                    "error={}",
                    model_of(preferred).name, model.name, first_error ? first_error->message : "unavailable");
            m_active_model = id;
            return loaded;
        }
        Error error = loaded.error().prefixed(fmt::format("Failed to initialize {} ONNX engine: ", model.name));
        // Vectors of another model would only have to be made again once this one has come.
        if (error.code == ErrorCode::Busy)
            return fail(std::move(error));
        if (!first_error)
            first_error = std::move(error);
    }
    return fail(std::move(*first_error));
}

Result<std::unique_ptr<LocalEmbeddingEngine::Loaded>> LocalEmbeddingEngine::load(EmbeddingModel const& model)
{
    std::filesystem::path const folder = folder_of(model.id);
    if (!is_installed(folder)) {
        if (is_offline())
            return fail(ErrorCode::NotFound, "the model isn't there and HF_HUB_OFFLINE is enabled");
        return fail(m_downloads.request(
            {std::string(model.name), std::string(model.repository), std::string(model.onnx_file)}));
    }
    size_t const most_tokens = model.most_tokens ? model.most_tokens : m_options.most_tokens;
    // Both take long, and the first question waits for them.
    auto reading = std::async(std::launch::async, Tokenizer::load, folder / "tokenizer.json", most_tokens);
    OnnxModel network = TRY(OnnxModel::load(network_file(folder), model_threads()));
    Tokenizer tokenizer = TRY(reading.get());
    return std::make_unique<Loaded>(Loaded {model, std::move(network), std::move(tokenizer)});
}

Result<Int8Embedding> LocalEmbeddingEngine::embed_question(std::string_view question)
{
    auto const key = [&] { return fmt::format("{}|{}", model_name(), text::trim(question)); };
    {
        std::lock_guard const lock(m_questions_mutex);
        if (Int8Embedding const* const kept = m_questions.get(key()))
            return *kept;
    }
    Int8Embedding embedding = TRY(embed_one(question));
    std::lock_guard const lock(m_questions_mutex);
    m_questions.put(key(), embedding); // another model may have stepped in
    return embedding;
}

// Whoever calls this has better things to do than to wait for a model that is being used.
void LocalEmbeddingEngine::evict_if_idle()
{
    constexpr int64_t IDLE_LIMIT_MS = 180 * SECOND_MS;
    std::unique_lock const lock(m_mutex, std::try_to_lock);
    if (!lock || !m_loaded || (m_last_used_ms > 0 && m_clock.now_ms() - m_last_used_ms < IDLE_LIMIT_MS))
        return;
    m_loaded.reset();
    m_is_loaded = false;
    log::info(LOG_TARGET, "Evicted idle ONNX embedding model session to reclaim memory idle_ttl_secs={}",
        IDLE_LIMIT_MS / SECOND_MS);
}

} // namespace vembra::vector
