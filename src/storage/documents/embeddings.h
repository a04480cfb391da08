#pragma once

#include "base/time.h"
#include "records/app_category.h"
#include "records/embedding_target_kind.h"
#include "storage/storage.h"
#include "vector/int8_embedding.h"

#include <span>

namespace vembra::storage {

// One vector to store, with the text that it stands for. The row only refers to what its caller holds.
struct Int8EmbeddingRow {
    std::string_view target_id;
    records::EmbeddingTargetKind target_kind = records::EmbeddingTargetKind::Session;
    VaultId vault;
    std::string_view model_name;
    vector::Int8Embedding const& embedding;
    std::string_view summary_text;
    std::optional<std::string_view> project_name;
    std::optional<std::string_view> git_branch;
    std::string_view app_name;
    records::AppCategory app_category = records::AppCategory::General;
    int64_t start_time = 0;
    int64_t duration_seconds = 0;
};

// Writes vectors in place of those that the same targets had. Each vault's rows are stored whole or not at all, in the
// order of the vaults' texts.
Result<void> upsert_int8_embeddings(Storage&, std::span<Int8EmbeddingRow const>, Clock const& = system_clock());

// Whether a target has a vector of this model for this very text.
Result<bool> is_embedded(Connection&, records::EmbeddingTargetKind, std::string_view target_id, std::string_view text,
    std::string_view model_name);

// Documents without a single vector of this model and length, the most recently used first.
Result<std::vector<std::string>> list_documents_without_vectors(
    Storage&, VaultId const&, std::string_view model_name, size_t dims);

// The same for decisions and notes or for meetings that are over, the newest first.
Result<std::vector<std::string>> list_records_without_vectors(
    Storage&, VaultId const&, records::EmbeddingTargetKind, std::string_view model_name, size_t dims);

// A text that has changed has another meaning. What stood for all of a document or for a record goes, until it is
// embedded anew.
Result<void> forget_vectors(Connection&, records::EmbeddingTargetKind, std::string_view id);

struct EmbeddingStorageStats {
    uint64_t count = 0;
    uint64_t bytes = 0;
    uint64_t f32_equivalent_bytes = 0; // that they would take as ordinary numbers
};
Result<EmbeddingStorageStats> embedding_stats(Connection&, VaultId const&);

// What is embedded of a document, and how its vectors are described.
struct EmbeddableDocument {
    std::string title;
    std::optional<std::string> project_name;
    bool is_code = false;
    struct Passage {
        std::string chunk_id;
        std::string text; // under its context header

        bool operator==(Passage const&) const = default;
    };
    std::vector<Passage> passages; // in their order

    bool operator==(EmbeddableDocument const&) const = default;
};
Result<EmbeddableDocument> load_embeddable_document(Storage&, VaultId const&, std::string_view artifact_id);

} // namespace vembra::storage
