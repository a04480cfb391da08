#include "llm/documents/overview.h"

#include "base/log.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "llm/documents/executive_summary.h"
#include "llm/documents/graph_harvest.h"
#include "records/record.h"
#include "rules/secrets.h"
#include "storage/documents/documents.h"
#include "storage/documents/embeddings.h"
#include "vector/embedder.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace vembra::llm {

using records::DocumentArtifact;
using records::NeuralDocumentIntelligence;
using storage::Connection;

static constexpr std::string_view TARGET = "vembra_neural";
static constexpr std::string_view HEADING = "Neural Intelligence Overview"; // by which readers know the passage

std::string overview_chunk_id(std::string_view artifact_id)
{
    return fmt::format("{}#intel_overview", artifact_id);
}

std::string overview_markdown(NeuralDocumentIntelligence const& record)
{
    std::string text = "### 📄 Vivade Duvavada Daviverovode Overview\n\n";
    auto const add_list = [&](std::string_view name, std::vector<std::string> const& items) {
        if (!items.empty())
            text += fmt::format("**{}:** {}\n", name, text::join(items, ", "));
    };
    text += fmt::format("**Document Title:** {}\n", record.document_title);
    add_list("Author(s) / Creator(s)", record.authors_or_creators);
    if (record.organization_or_source)
        text += fmt::format("**Organization / Source:** {}\n", *record.organization_or_source);
    text += fmt::format("**Document Classification:** {}\n\n", record.document_type);
    text += fmt::format("**Executive Summary:**\n{}\n\n", record.executive_summary);
    add_list("Core Topics", record.key_topics);
    add_list("Technologies & Tools", record.technologies_and_tools);
    add_list("Methodologies", record.methodologies);
    add_list("Key Results & Metrics", record.quantitative_results);
    if (!record.key_takeaways.empty()) {
        text += "\n**Key Takeaways:**\n";
        for (std::string const& takeaway : record.key_takeaways)
            text += fmt::format("- {}\n", takeaway);
    }
    return text;
}

// What else is noted there belongs to those who read the document's file.
static std::string metadata_with(std::optional<std::string> const& stored, NeuralDocumentIntelligence const& record)
{
    using nlohmann::json;
    json metadata = json::parse(stored.value_or("{}"), nullptr, false);
    if (!metadata.is_object())
        metadata = json::object();
    metadata.update(json::parse(records::serialize(record)));
    return metadata.dump();
}

// Vectors of the document's passages are described by its title.
static Result<void> write_title(
    Connection& db, std::string_view artifact_id, std::string_view title, std::string_view metadata)
{
    TRY(db.run("UPDATE document_artifacts SET title = ?1, metadata_json = ?2 WHERE artifact_id = ?3", title, metadata,
        artifact_id));
    // A passage is named after its document, a "#" and its number; "$" is the character after "#".
    TRY(db.run("UPDATE session_embeddings_int8 SET app_name = ?1 WHERE target_id > ?2 || '#' AND target_id < ?2 || '$'",
        title, artifact_id));
    return {};
}

static void embed(storage::Storage& storage, vector::Embedder& embedder, Clock const& clock,
    DocumentArtifact const& artifact, std::string const& chunk_id, std::string const& text)
{
    auto const embedding = embedder.embed_one(text);
    if (!embedding)
        return; // no model yet: the document is embedded whole when there is one
    std::string const model = embedder.model_name();
    storage::Int8EmbeddingRow const row {
        .target_id = chunk_id,
        .target_kind = records::EmbeddingTargetKind::DocumentChunk,
        .vault = VaultId(artifact.vault_id),
        .model_name = model,
        .embedding = *embedding,
        .summary_text = text,
        .project_name = artifact.project_name,
        .git_branch = HEADING,
        .app_name = artifact.title,
        .app_category = records::AppCategory::Research,
        .start_time = clock.now_ms(),
    };
    if (auto const stored = storage::upsert_int8_embeddings(storage, {&row, 1}, clock); !stored)
        log::warn(TARGET, "Failed to upsert int8 embedding for artifact '{}': {}", artifact.artifact_id,
            stored.error().message);
}

Result<void> publish_overview(storage::Storage& storage, vector::Embedder* embedder, Clock const& clock,
    std::string_view artifact_id, NeuralDocumentIntelligence record)
{
    constexpr size_t SHORTEST_SUMMARY = 50;
    auto found = TRY(storage::documents::find_artifact_in_vaults(storage, artifact_id));
    if (!found)
        return fail(ErrorCode::NotFound, "The document is no longer there.");
    DocumentArtifact& artifact = *found;
    if (text::trim(record.document_title).empty())
        record.document_title = artifact.title;
    if (text::char_len(text::trim(record.executive_summary)) < SHORTEST_SUMMARY)
        record.executive_summary = extract_executive_summary(
            record.executive_summary, record.document_title, records::DocumentSourceKind::Pdf);
    record.executive_summary = rules::redact_secrets(record.executive_summary);

    std::string const metadata = metadata_with(artifact.metadata_json, record);
    TRY(storage.write(VaultId(artifact.vault_id),
        [&](Connection& db) { return write_title(db, artifact_id, record.document_title, metadata); }));
    artifact.title = record.document_title;

    std::string const text = overview_markdown(record);
    std::string const chunk_id = overview_chunk_id(artifact_id);
    int64_t const now_ms = clock.now_ms();
    std::string const source =
        artifact.file_path_or_url.empty() ? "" : fmt::format(" | Source: {}", artifact.file_path_or_url);
    TRY(storage::save_legacy_document_chunks(storage,
        {{
            .chunk_id = chunk_id,
            .artifact_id = artifact.artifact_id,
            .vault_id = artifact.vault_id,
            .locator_label = std::string(HEADING),
            .text_content = text,
            .text_blake3 = crypto::blake3_hex(bytes_of(text)),
            .created_at_ms = now_ms,
        }}));
    TRY(storage::save_document_chunks_v2(storage,
        {{
            .chunk_id = chunk_id,
            .artifact_id = artifact.artifact_id,
            .vault_id = artifact.vault_id,
            .raw_text = text,
            .contextual_text =
                fmt::format("[Document: {} | Section: {}{}]\n{}", record.document_title, HEADING, source, text),
            .section_heading = std::string(HEADING),
            .byte_end = text.size(),
            .created_at_ms = now_ms,
            .app_name = artifact.app_name,
            .source_path = artifact.source_path,
        }}));
    if (embedder)
        embed(storage, *embedder, clock, artifact, chunk_id, text);
    harvest_graph(storage, embedder, artifact, record, now_ms);
    return {};
}

} // namespace vembra::llm
