#include "ingestor/passage_vectors.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/time.h"
#include "ingestor/record_vectors.h"
#include "ingestor/sections.h"
#include "storage/documents/embeddings.h"
#include "vector/embedder.h"

#include <algorithm>
#include <array>
#include <thread>

namespace vembra::ingestor {

static constexpr std::string_view LOG = "vembra::ingestor";

using Passage = storage::EmbeddableDocument::Passage;

static Result<void> store_vectors(
    storage::Storage& storage, vector::Embedder& embedder, VaultId const& vault, std::string_view artifact_id)
{
    constexpr size_t BATCH = 16;
    storage::EmbeddableDocument const document = TRY(storage::load_embeddable_document(storage, vault, artifact_id));
    std::vector<Passage const*> sample;
    for (size_t index : embedding_sample_indices(document.passages.size()))
        sample.push_back(&document.passages[index]);

    std::vector<vector::Int8Embedding> embeddings;
    std::string model_name;
    for (size_t at = 0; at < sample.size(); at += BATCH) {
        std::vector<std::string_view> texts;
        for (size_t i = at; i < std::min(at + BATCH, sample.size()); ++i)
            texts.push_back(sample[i]->text);
        std::ranges::move(TRY(embedder.embed(texts)), std::back_inserter(embeddings));
        if (at > 0 && embedder.model_name() != model_name)
            return fail(ErrorCode::Busy, "the embedding model has changed");
        model_name = embedder.model_name();
        std::this_thread::yield(); // long documents must not hold up a question
    }

    std::vector<storage::Int8EmbeddingRow> rows;
    for (size_t i = 0; i < sample.size(); ++i) {
        rows.push_back({
            .target_id = sample[i]->chunk_id,
            .target_kind = records::EmbeddingTargetKind::DocumentChunk,
            .vault = vault,
            .model_name = model_name,
            .embedding = embeddings[i],
            .summary_text = sample[i]->text,
            .project_name = document.project_name,
            .app_name = document.title,
            .app_category = document.is_code ? records::AppCategory::Coding : records::AppCategory::Research,
            .start_time = now_ms(),
        });
    }
    // The document may have been changed or deleted meanwhile, and nothing of its old text may come back.
    return storage.write(vault, [&](storage::Connection&) -> Result<void> {
        if (TRY(storage::load_embeddable_document(storage, vault, artifact_id)) != document)
            return {};
        return storage::upsert_int8_embeddings(storage, rows);
    });
}

static bool is_for_now(Error const& error)
{
    return is_one_of(
        error.code, std::array {ErrorCode::Busy, ErrorCode::Locked, ErrorCode::NotFound, ErrorCode::Network});
}

bool embed_document(
    storage::Storage& storage, vector::Embedder& embedder, VaultId const& vault, std::string_view artifact_id)
{
    Result<void> const stored = store_vectors(storage, embedder, vault, artifact_id);
    if (!stored)
        log::event(LOG, is_for_now(stored.error()) ? log::Level::Debug : log::Level::Warn,
            "Failed to batch-upsert int8 embeddings for '{}': {}", artifact_id, stored.error().message);
    return stored || !is_for_now(stored.error());
}

// What `list(model, length)` gives. Another model may step in for the wanted one when it is loaded, and that one may
// have seen these already.
template <typename List> static auto without_vectors(vector::Embedder& embedder, List const& list)
{
    std::string const wanted_model = embedder.model_name();
    auto found = list(wanted_model, embedder.dims());
    if (found && !found->empty() && embedder.embed_one("model") && embedder.model_name() != wanted_model)
        return list(embedder.model_name(), embedder.dims());
    return found;
}

// False when that isn't possible now.
static bool embed_missing(
    storage::Storage& storage, vector::Embedder& embedder, VaultId const& vault, std::stop_token const& stop)
{
    using enum records::EmbeddingTargetKind;
    auto const documents = without_vectors(embedder, [&](std::string const& model, size_t length) {
        return storage::list_documents_without_vectors(storage, vault, model, length);
    });
    if (!documents) {
        log::warn(LOG, "What has no vectors in vault '{}' can't be found: {}", vault.text(), documents.error().message);
        return true;
    }
    for (std::string const& artifact_id : *documents) {
        if (stop.stop_requested() || !embed_document(storage, embedder, vault, artifact_id))
            return false;
    }
    for (auto const kind : {Decision, Meeting}) {
        auto const records = without_vectors(embedder, [&](std::string const& model, size_t length) {
            return storage::list_records_without_vectors(storage, vault, kind, model, length);
        });
        for (std::string const& id : records.value_or(std::vector<std::string>())) {
            auto const embedded = embed_record(storage, embedder, vault, kind, id);
            if (stop.stop_requested() || (!embedded && is_for_now(embedded.error())))
                return false;
        }
    }
    return true;
}

void embed_missing_documents(storage::Storage& storage, vector::Embedder& embedder, std::stop_token stop)
{
    auto const vaults = storage.list_vault_ids();
    if (!vaults)
        return log::warn(LOG, "Documents without vectors can't be found: {}", vaults.error().message);
    for (VaultId const& vault : *vaults) {
        if (!embed_missing(storage, embedder, vault, stop))
            return; // the model's arrival or the next start goes on here
    }
}

} // namespace vembra::ingestor
