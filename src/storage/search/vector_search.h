#pragma once

#include "storage/storage.h"
#include "vector/index_cache.h"

namespace vembra::storage {

using records::AppCategory;
using records::EmbeddingTargetKind;

struct SessionEmbeddingHit {
    std::string target_id;
    EmbeddingTargetKind target_kind = EmbeddingTargetKind::Session;
    float score = 0; // cosine
    std::string summary_text;
    std::optional<std::string> project_name;
    std::optional<std::string> git_branch;
    std::string app_name;
    AppCategory app_category = AppCategory::General;
    int64_t start_time = 0;
    int64_t duration_seconds = 0;
    size_t dims = 0;
};

// The rows of a vault whose vectors are nearest to a question's, the nearest first, at most 100. Only vectors of the
// given model are compared with it. `accept` may restrict the search to some rows. A vault without a database has none.
Result<std::vector<SessionEmbeddingHit>> search_vectors_int8(Storage&, VaultId const&, std::string_view model_name,
    vector::Int8View query, size_t count, vector::HnswIndex::Accept const& accept = {});

} // namespace vembra::storage
