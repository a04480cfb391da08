#pragma once

#include "base/time.h"
#include "vector/model_hub.h"

#include <array>
#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <string_view>
#include <vector>

namespace vembra::vector {

// The models that read a question together with a passage, the preferred one first.
struct RerankerModel {
    HubModel hub;
    std::string_view display_name;
    std::string_view description;
    uint64_t size_bytes;
};
std::span<RerankerModel const> reranker_models();

// Tells how likely passages answer a question. None is downloaded by itself: the user asks for one. It is loaded by the
// first question that needs it and dropped when nobody has used it for a while.
class CrossEncoder {
public:
    explicit CrossEncoder(std::filesystem::path models_folder, Clock& = system_clock());
    ~CrossEncoder();

    bool is_available() const; // whether a model is installed
    // For each passage from 0 to 1.
    Result<std::vector<float>> score(std::string_view question, std::span<std::string_view const> passages);
    void evict_if_idle();

private:
    struct Loaded;
    Result<std::unique_ptr<Loaded>> load() const;

    std::filesystem::path const m_models_folder;
    Clock& m_clock;
    std::mutex m_mutex; // held while the model is loaded or runs
    std::unique_ptr<Loaded> m_loaded;
    int64_t m_last_used_ms = 0;
};

} // namespace vembra::vector
