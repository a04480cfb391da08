#pragma once

#include "base/time.h"
#include "rag/result.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}

namespace vembra::vector {
class CrossEncoder;
class Embedder;
} // namespace vembra::vector

// From a question in a person's own words to the passages of one vault that answer it. Begin to read here: question.h
// is what is understood of the question, search.cpp the way to its passages, rank/judge.h who says whether they answer
// it.
namespace vembra::rag {

// What the user has in front of them while they ask.
struct ForegroundSample {
    std::string app_name;
    std::string window_title;
    std::optional<std::string> url;
};

// What all questions share.
struct RagEngineContext {
    storage::Storage& storage;
    Clock& clock = system_clock();
    TimeZone zone = TimeZone::local();
    vector::Embedder* embedder = nullptr; // without one, what means the same in other words isn't found
    vector::CrossEncoder* reranker = nullptr; // without one, nobody has read whether they answer
    // Hears how long each stage of a question took.
    std::function<void(std::string_view stage, int64_t nanoseconds)> on_stage = {};
    // What may be told of a file's changes that aren't committed; all of them without one.
    std::function<std::string(std::filesystem::path const&, std::string const& changes)> filter = {};

    EmbedText embed_text() const; // empty without a model
};

// The best passages first. A compound question is asked in parts. It never fails: what can't be read contributes
// nothing, and when that was the vault itself, the diagnostic message of the statistics says so. `top_k` counts as 1
// when it is 0 and as 20 when it is more.
RetrievalResult decompose_query(RagEngineContext const&, std::string_view question, VaultId const&,
    ForegroundSample const* foreground, size_t top_k);

} // namespace vembra::rag
