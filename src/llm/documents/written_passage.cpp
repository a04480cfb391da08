#include "llm/documents/written_passage.h"

#include "base/log.h"
#include "crypto/hash.h"
#include "storage/documents/documents.h"
#include "storage/documents/embeddings.h"
#include "vector/embedder.h"

#include <fmt/format.h>

namespace vembra::llm {

static void embed(
    storage::Storage& storage, vector::Embedder& embedder, Clock const& clock, WrittenPassage const& passage)
{
    auto const embedding = embedder.embed_one(passage.text);
    if (!embedding)
        return; // no model yet: the document is embedded whole when there is one
    std::string const model = embedder.model_name();
    storage::Int8EmbeddingRow const row {
        .target_id = passage.chunk_id,
        .target_kind = records::EmbeddingTargetKind::DocumentChunk,
        .vault = VaultId(passage.document.vault_id),
        .model_name = model,
        .embedding = *embedding,
        .summary_text = passage.text,
        .project_name = passage.document.project_name,
        .git_branch = passage.label,
        .app_name = passage.document.title,
        .app_category = passage.category,
        .start_time = clock.now_ms(),
    };
    if (auto const stored = storage::upsert_int8_embeddings(storage, {&row, 1}, clock); !stored)
        log::warn("vembra_neural", "Failed to upsert int8 embedding for artifact '{}': {}",
            passage.document.artifact_id, stored.error().message);
}

Result<void> store_written_passage(
    storage::Storage& storage, vector::Embedder* embedder, Clock const& clock, WrittenPassage const& passage)
{
    records::DocumentArtifact const& document = passage.document;
    int64_t const now_ms = clock.now_ms();
    TRY(storage::save_legacy_document_chunks(storage,
        {{
            .chunk_id = passage.chunk_id,
            .artifact_id = document.artifact_id,
            .vault_id = document.vault_id,
            .locator_label = std::string(passage.heading),
            .text_content = passage.text,
            .text_blake3 = crypto::blake3_hex(bytes_of(passage.text)),
            .created_at_ms = now_ms,
        }}));
    TRY(storage::save_document_chunks_v2(storage,
        {{
            .chunk_id = passage.chunk_id,
            .artifact_id = document.artifact_id,
            .vault_id = document.vault_id,
            .raw_text = passage.text,
            .contextual_text = fmt::format("{}\n{}", passage.context, passage.text),
            .section_heading = std::string(passage.heading),
            .byte_end = passage.text.size(),
            .created_at_ms = now_ms,
            .app_name = document.app_name,
            .source_path = document.source_path,
        }}));
    if (embedder)
        embed(storage, *embedder, clock, passage);
    return {};
}

} // namespace vembra::llm
