#pragma once

#include "base/lru_cache.h"
#include "base/time.h"
#include "net/endpoints.h"
#include "vector/embedder.h"
#include "vector/embedding_models.h"
#include "vector/model_hub.h"

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>

namespace vembra::vector {

struct EmbeddingOptions {
    std::filesystem::path models_folder;
    EmbeddingModelId preferred = EmbeddingModelId::AllMiniLmL6V2;
    size_t dims = 384; // of the vectors that come out, whatever the model's own are
    size_t most_tokens = 512; // for models without a limit of their own

    static EmbeddingOptions from_environment();
};

// The embedding model on this machine. It is loaded by the first text that needs it and dropped when nobody has used it
// for a while. A model that isn't there yet is downloaded in the background; nobody waits for that.
class LocalEmbeddingEngine : public Embedder {
public:
    LocalEmbeddingEngine(
        EmbeddingOptions, std::shared_ptr<net::HttpClient>, net::Endpoints const& = {}, Clock& = system_clock());
    ~LocalEmbeddingEngine() override;

    Result<std::vector<Int8Embedding>> embed(std::vector<std::string_view> const& texts) override;
    Result<Int8Embedding> embed_question(std::string_view question) override;
    std::string model_name() const override;
    size_t dims() const override { return m_options.dims; }

    void evict_if_idle();
    bool is_loaded() const { return m_is_loaded; }
    int64_t last_latency_us() const { return m_last_latency_us; } // for one text, of the last call; 0 before the first
    ModelDownloads& downloads() { return m_downloads; }

private:
    struct Loaded;
    std::filesystem::path folder_of(EmbeddingModelId id) const { return m_options.models_folder / model_of(id).name; }
    Result<std::unique_ptr<Loaded>> load();
    Result<std::unique_ptr<Loaded>> load(EmbeddingModel const&);
    Result<void> embed_group(Loaded&, std::span<std::string_view const>, std::vector<Int8Embedding>& result);

    EmbeddingOptions const m_options;
    Clock& m_clock;
    ModelDownloads m_downloads;

    std::mutex m_next; // held by whoever waits for m_mutex longest
    std::mutex m_mutex; // held while the model is loaded or runs
    std::unique_ptr<Loaded> m_loaded;
    int64_t m_last_used_ms = 0;

    std::atomic<EmbeddingModelId> m_active_model; // the wanted one first, then the one that could be loaded
    std::atomic<bool> m_is_loaded = false;
    std::atomic<int64_t> m_last_latency_us = 0;

    std::mutex m_questions_mutex;
    LruCache<std::string, Int8Embedding> m_questions {64};
};

} // namespace vembra::vector
